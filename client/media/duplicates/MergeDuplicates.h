#pragma once

#include <string>
#include <vector>

#include "client/core/options/DuplicateActionOptions.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

class KnownServices;

struct DuplicateDeletion {
    bool first = false;
    bool second = false;
    std::string reason = "unknown reason";
};

// The changes that the options ask for, once two files are judged to show the same. The first is the better one, or as
// good. Only services with changes are in the result.
ServiceKeysToContentUpdates MergeDuplicates(const DuplicateActionOptions& options, const MediaResult& first,
                                            const MediaResult& second, const DuplicateDeletion& deletion,
                                            const KnownServices& services);

}  // namespace tarvel::client
