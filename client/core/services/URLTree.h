#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tarvel::client {

// A file, or a directory of such trees, as the lookup of an IPFS multihash finds it.
struct URLTree {
    std::string name;
    std::optional<int64_t> size = {};
    std::optional<std::string> url = {};  // where a file's bytes are fetched; a directory has none
    std::vector<URLTree> children = {};
};

}  // namespace tarvel::client
