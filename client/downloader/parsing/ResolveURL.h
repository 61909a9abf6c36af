#pragma once

#include <string>
#include <string_view>

namespace tarvel::client {

// Resolves a link against the URL of the page that holds it (RFC 3986, section 5.2). White space around the link is
// dropped, as browsers do; nothing is encoded or decoded. It never fails: "mailto:x" is returned as it is.
std::string ResolveURL(std::string_view base, std::string_view reference);

}  // namespace tarvel::client
