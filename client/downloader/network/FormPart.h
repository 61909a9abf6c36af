#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace tarvel::client {

// One field of a multipart/form-data body: a text, or a file that is read while it is sent.
struct FormPart {
    std::string name = {};
    std::string value = {};
    std::optional<std::filesystem::path> path = {};  // sent instead of `value`
    std::optional<std::string> filename = {};        // by default the last component of `path`
    std::optional<std::string> content_type = {};
    std::vector<std::pair<std::string, std::string>> headers = {};  // of this part only
};

}  // namespace tarvel::client
