#pragma once

#include <string>
#include <string_view>

#include "client/downloader/domains/CookieJar.h"

namespace tarvel::client {

// A URL in the form in which it is sent: illegal characters are percent-encoded as UTF-8, the host is in ASCII, and the
// fragment is gone. This form is never stored.
struct SendableURL {
    // Throws NetworkException unless it is a valid http or https URL. The error does not repeat the URL.
    explicit SendableURL(std::string_view url);

    std::string text;
    std::string port;
    CookieOrigin origin;
};

}  // namespace tarvel::client
