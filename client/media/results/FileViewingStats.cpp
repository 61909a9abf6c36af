#include "client/media/results/FileViewingStats.h"

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

std::string GetLine(int64_t views, std::string_view place, double viewtime) {
    return fmt::format("viewed {}{}, totalling {}", ToHumanCount(views, "time"), place,
                       TimeDeltaToPrettyTimeDelta(viewtime));
}

}  // namespace

std::string FileViewingStats::GetPrettyCombinedLine() const {
    return GetLine(preview_views + media_views, "", preview_viewtime + media_viewtime);
}

std::string FileViewingStats::GetPrettyMediaLine() const {
    return GetLine(media_views, " in media viewer", media_viewtime);
}

std::string FileViewingStats::GetPrettyPreviewLine() const {
    return GetLine(preview_views, " in preview window", preview_viewtime);
}

FileViewingStats::Ptr FileViewingStats::ProcessContentUpdate(const Ptr& stats, const ContentUpdate& update) {
    const auto* row = std::get_if<ViewingStatsRow>(&update.GetRow());
    if (!row || update.GetAction() != CONTENT_UPDATE_ADD) return stats;
    auto changed = std::make_shared<FileViewingStats>(*stats);
    changed->preview_views += row->preview_views;
    changed->preview_viewtime += row->preview_viewtime;
    changed->media_views += row->media_views;
    changed->media_viewtime += row->media_viewtime;
    return changed;
}

}  // namespace tarvel::client
