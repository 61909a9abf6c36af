#include "client/gui/pages/viewer/CanvasWithDetails.h"

#include <ranges>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <wx/dc.h>
#include <wx/settings.h>

#include "client/core/Topics.h"
#include "client/core/display/ViewTools.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServiceLocalRating.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/core/tags/TagDisplay.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/base/Colours.h"
#include "client/gui/widgets/base/GUIContext.h"
#include "client/gui/widgets/base/GlobalBMPs.h"
#include "client/gui/widgets/base/WxText.h"
#include "client/gui/widgets/inputs/RatingDrawing.h"
#include "client/media/lists/MediaOptions.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

std::string GetMediaViewerTitle(GUIContext& context, const MediaSingleton& media) {
    return media.GetTitleString(*context.options().GetTagSummaryGenerator("media_viewer_top"), context.tag_siblings());
}

std::vector<std::pair<std::string, std::string>> GetMediaViewerURLs(GUIContext& context, const Media& media) {
    const LocationsManager::Ptr locations = media.GetLocationsManager();
    return context.domain_manager().ConvertURLsToMediaViewerTuples({locations->urls.begin(), locations->urls.end()});
}

CanvasWithDetails::CanvasWithDetails(wxWindow* parent, GUIContext& context, ViewType view_type)
    : Canvas(parent, context, view_type, wxBORDER_NONE) {
    tasks_.Subscribe(topic::notify_new_siblings_gui, [this] { SetDirty(); });
    tasks_.Subscribe(topic::notify_new_force_refresh_tags_gui, [this] { SetDirty(); });
}

void CanvasWithDetails::DrawBackgroundDetails(wxDC& dc) {
    dc.SetFont(wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT));
    if (current_media_) DrawTags(dc);
    dc.SetTextForeground(ToWx(context_.options().GetColour(COLOUR_MEDIA_TEXT)));
    if (!current_media_) return dc.DrawLabel(ToWx(GetNoMediaText()), GetClientRect(), wxALIGN_CENTER);

    DrawTopRight(dc);
    DrawTopMiddle(dc);
    const wxString index = ToWx(GetIndexString());
    if (!index.empty()) dc.DrawText(index, wxPoint(-3, -3) + GetClientSize() - dc.GetTextExtent(index));
}

void CanvasWithDetails::DrawTags(wxDC& dc) {
    const auto legacy = context_.legacy_options().Load();
    const TagsManager::Ptr manager = current_media_->GetTagsManager();
    const TagSet pending = manager->GetPending();
    const TagSet petitioned = manager->GetPetitioned();
    std::set<std::string> all;
    for (const TagSet& of_status : {manager->GetCurrent(), pending, petitioned}) {
        for (const auto& tag : of_status) all.emplace(tag);
    }
    std::vector<std::string> tags(all.begin(), all.end());
    SortTags(legacy->default_tag_sort, tags);

    int y = 3;
    for (const std::string& tag : tags) {
        if (y > GetClientSize().y) break;
        const wxString text = ToWx(fmt::format("{}{}{}", RenderTag(tag, true), pending.contains(tag) ? " (+)" : "",
                                               petitioned.contains(tag) ? " (-)" : ""));
        dc.SetTextForeground(ToWx(legacy->GetNamespaceColour(std::string(SplitTag(tag).first))));
        dc.DrawText(text, 5, y);
        y += dc.GetCharHeight();
    }
}

int CanvasWithDetails::DrawRatings(wxDC& dc, int y) {
    const ServicesManager& services = context_.services();
    const int width = GetClientSize().x;
    const std::vector<KnownService> like_services = services.GetKnownServices({LOCAL_RATING_LIKE});
    int x = width;
    for (auto known = like_services.rbegin(); known != like_services.rend(); ++known) {
        const auto service = FindRatingService(services, known->key);
        if (service) DrawLike(dc, x -= 16, y, *service, GetLikeStateFromMedia({current_media_}, known->key));
    }
    if (!like_services.empty()) y += 20;

    for (const KnownService& known : services.GetKnownServices({LOCAL_RATING_NUMERICAL})) {
        const auto service = FindNumericalRatingService(services, known.key);
        if (!service) continue;
        const auto [state, rating] = GetNumericalStateFromMedia({current_media_}, known.key);
        DrawNumerical(dc, width - GetNumericalWidth(service->GetNumStars()), y, *service, state, rating);
        y += 20;
    }
    return y;
}

void CanvasWithDetails::DrawTopRight(wxDC& dc) {
    const int width = GetClientSize().x;
    const LocationsManager::Ptr locations = current_media_->GetLocationsManager();
    int y = DrawRatings(dc, 2);

    int x = width;
    if (locations->IsTrashed()) dc.DrawBitmap(GlobalBMPs::trash, x -= 18, y, true);
    if (locations->inbox) dc.DrawBitmap(GlobalBMPs::inbox, x -= 18, y, true);
    if (x != width) y += 18;

    std::vector<std::string> lines = locations->GetRemoteLocationStrings(context_.services());
    for (const auto& [label, url] : GetMediaViewerURLs(context_, *current_media_)) lines.push_back(label);
    for (const std::string& line : lines) {
        const wxSize extent = dc.GetTextExtent(ToWx(line));
        dc.DrawText(ToWx(line), width - extent.x - 3, y);
        y += extent.y + 4;
    }
}

void CanvasWithDetails::DrawTopMiddle(wxDC& dc) {
    std::vector<std::string> info = current_media_->GetPrettyInfoLines(context_.services(), context_.media_options());
    info.insert(info.begin() + 1, ConvertZoomToPercentage(current_zoom_));

    int y = 3;
    for (const std::string& line :
         {GetMediaViewerTitle(context_, *current_media_), fmt::format("{}", fmt::join(info, " | "))}) {
        if (line.empty()) continue;
        const wxSize extent = dc.GetTextExtent(ToWx(line));
        dc.DrawText(ToWx(line), (GetClientSize().x - extent.x) / 2, y);
        y += extent.y + 3;
    }
    DrawAdditionalTopMiddleInfo(dc, y);
}

}  // namespace tarvel::client
