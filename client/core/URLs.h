#pragma once

#include <string>
#include <string_view>

// What URLs tell without asking the network.

namespace tarvel::client {

// The network location of a URL, with its port, as it is written. Throws URLClassException when there is none.
std::string ConvertURLIntoDomain(std::string_view url);

}  // namespace tarvel::client
