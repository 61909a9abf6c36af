#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

// How often and how long one file was looked at. Never changes once it is shared.
struct FileViewingStats {
    int64_t preview_views = 0;
    double preview_viewtime = 0;  // seconds
    int64_t media_views = 0;
    double media_viewtime = 0;

    std::string GetPrettyCombinedLine() const;
    std::string GetPrettyMediaLine() const;
    std::string GetPrettyPreviewLine() const;

    using Ptr = std::shared_ptr<const FileViewingStats>;
    static Ptr ProcessContentUpdate(const Ptr& stats, const ContentUpdate& update);
};

}  // namespace tarvel::client
