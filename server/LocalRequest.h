#pragma once

#include <filesystem>
#include <string>

#include "foundation/network/http/HttpMessages.h"

namespace tarvel::server {

// Sends a request without a body over TLS to a port of this machine, and returns the answer. Trusts exactly the
// certificate in the given PEM file, whatever host and dates it names. Throws when there is no proper answer within ten
// seconds of silence.
HttpAnswer SendLocalRequest(int port, const std::string& method, const std::string& path,
                            const std::filesystem::path& certificate);

}  // namespace tarvel::server
