#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/core/stored/Imageboard.h"

namespace tarvel::client {

// What a new database begins with, by site.
std::map<std::string, std::vector<Imageboard>> GetDefaultImageboards();

}  // namespace tarvel::client
