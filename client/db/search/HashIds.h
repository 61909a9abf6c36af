#pragma once

#include <vector>

#include "client/core/Ids.h"

namespace tarvel::client {

// A set of files as searches pass it on: sorted, each once.
using HashIds = std::vector<HashId>;

HashIds MakeHashIds(std::vector<HashId> hash_ids);  // from any order, with repeats
HashIds Intersect(const HashIds& a, const HashIds& b);
HashIds Unite(const HashIds& a, const HashIds& b);
HashIds Subtract(const HashIds& a, const HashIds& b);  // those of a that are not in b

}  // namespace tarvel::client
