#include "client/gui/pages/viewer/CanvasWithDetails.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <wx/control.h>
#include <wx/dc.h>
#include <wx/settings.h>

#include "client/core/Topics.h"
#include "client/core/display/ReadableColour.h"
#include "client/core/display/ViewTools.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServiceLocalRating.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/core/tags/TagDisplay.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/pages/viewer/MediaContainer.h"
#include "client/gui/widgets/inputs/RatingDrawing.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/toolkit/GlobalBMPs.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/GUIContext.h"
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
    : Canvas(parent, context, view_type) {
    tasks_.Subscribe(topic::notify_new_siblings_gui, [this] { SetDirty(); });
    tasks_.Subscribe(topic::notify_new_force_refresh_tags_gui, [this] { SetDirty(); });
}

void CanvasWithDetails::DrawBackgroundDetails(wxDC& dc) {
    dc.SetFont(wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT));
    side_texts_.clear();
    if (current_media_) DrawTags(dc);
    const Colour text = context_.options().GetColour(COLOUR_MEDIA_TEXT);
    dc.SetTextForeground(ToWx(GetReadableColour(text, GetMediaBackgroundColour())));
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

    const Colour background = GetMediaBackgroundColour();
    int y = 3;
    for (const std::string& tag : tags) {
        if (y > GetClientSize().y) break;
        const Colour colour = legacy->GetNamespaceColour(std::string(SplitTag(tag).first));
        dc.SetTextForeground(ToWx(GetReadableColour(colour, background)));
        DrawAtSide(dc, wxLEFT, y,
                   fmt::format("{}{}{}", RenderTag(tag, true), pending.contains(tag) ? " (+)" : "",
                               petitioned.contains(tag) ? " (-)" : ""));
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
    side_texts_.emplace_back(x, y, width - x, 20);
    if (!like_services.empty()) y += 20;

    for (const KnownService& known : services.GetKnownServices({LOCAL_RATING_NUMERICAL})) {
        const auto service = FindNumericalRatingService(services, known.key);
        if (!service) continue;
        const auto [state, rating] = GetNumericalStateFromMedia({current_media_}, known.key);
        x = width - GetNumericalWidth(service->GetNumStars());
        DrawNumerical(dc, x, y, *service, state, rating);
        side_texts_.emplace_back(x, y, width - x, 20);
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
    side_texts_.emplace_back(x, y, width - x, 18);
    if (x != width) y += 18;

    std::vector<std::string> lines = locations->GetRemoteLocationStrings(context_.services());
    for (const auto& [label, url] : GetMediaViewerURLs(context_, *current_media_)) lines.push_back(label);
    for (const std::string& line : lines) {
        DrawAtSide(dc, wxRIGHT, y, line);
        y += dc.GetCharHeight() + 4;
    }
}

void CanvasWithDetails::DrawAtSide(wxDC& dc, wxDirection side, int y, const std::string& line) {
    constexpr int LEFT_MARGIN = 5, RIGHT_MARGIN = 3, GAP = 5, MIN_CHARACTERS = 5;
    const int width = GetClientSize().x;
    const auto get_rect = [&](const wxString& text) {
        const wxSize size = dc.GetTextExtent(text);
        return wxRect(wxPoint(side == wxLEFT ? LEFT_MARGIN : width - RIGHT_MARGIN - size.x, y), size);
    };
    wxString text = ToWx(line);
    const wxRect media = media_container_->IsShown() ? media_container_->GetRect() : wxRect();
    if (media.Intersects(get_rect(text))) {
        const int room = side == wxLEFT ? media.x - LEFT_MARGIN - GAP : width - RIGHT_MARGIN - GAP - media.GetRight();
        if (room < MIN_CHARACTERS * dc.GetCharWidth()) return;
        text = wxControl::Ellipsize(text, dc, wxELLIPSIZE_END, room, wxELLIPSIZE_FLAGS_NONE);
    }
    const wxRect rect = get_rect(text);
    dc.DrawText(text, rect.GetPosition());
    side_texts_.push_back(rect);
}

void CanvasWithDetails::DrawTopMiddle(wxDC& dc) {
    std::vector<std::string> info = current_media_->GetPrettyInfoLines(context_.services(), context_.media_options());
    info.insert(info.begin() + 1, ConvertZoomToPercentage(current_zoom_));

    int y = 3;
    for (const std::string& line :
         {GetMediaViewerTitle(context_, *current_media_), fmt::format("{}", fmt::join(info, " | "))}) {
        if (line.empty()) continue;
        DrawCentred(dc, line, y);
        y += dc.GetCharHeight() + 3;
    }
}

void CanvasWithDetails::DrawCentred(wxDC& dc, const std::string& line, int y) const {
    constexpr int GAP = 8;
    const int width = GetClientSize().x;
    const wxRect row(0, y, width, dc.GetCharHeight());
    int left = GAP, right = width - GAP;
    for (const wxRect& text : side_texts_) {
        if (!text.Intersects(row)) continue;
        // A long tag or URL leaves the same room as the hover windows.
        if (text.x < width / 2) {
            left = std::clamp(text.GetRight() + GAP, left, std::max(width / 5, left));
        } else {
            right = std::clamp(text.x - GAP, std::min(width * 4 / 5, right), right);
        }
    }
    const wxString text =
        wxControl::Ellipsize(ToWx(line), dc, wxELLIPSIZE_END, std::max(right - left, 1), wxELLIPSIZE_FLAGS_NONE);
    const int text_width = dc.GetTextExtent(text).x;
    const int x = std::max(std::min((width - text_width) / 2, right - text_width), left);
    const bool is_covered =
        media_container_->IsShown() && media_container_->GetRect().Intersects({x, y, text_width, row.height});
    if (is_covered) return;
    wxDCBrushChanger brush(dc, ToWx(GetMediaBackgroundColour()));
    wxDCPenChanger pen(dc, *wxTRANSPARENT_PEN);
    dc.DrawRectangle(x - GAP, y, text_width + 2 * GAP, row.height);  // over the end of a long tag
    dc.DrawText(text, x, y);
}

}  // namespace tarvel::client
