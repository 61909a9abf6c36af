#pragma once

#include <memory>
#include <vector>

#include <wx/dc.h>

#include "client/media/lists/Media.h"

namespace tarvel::client {

class ClientOptions;
class GUIContext;
class StaticBitmap;
class TarvelBitmap;

// Draws the tiles of a grid: background, thumbnail, tag banners, border and icons. It reads the options when it is
// made, so make one for each batch of tiles. GUI thread only.
class ThumbnailPainter {
public:
    explicit ThumbnailPainter(GUIContext& context);

    void DrawTile(wxDC& dc, const wxRect& tile, const Media& entry, bool selected, const TarvelBitmap& thumbnail) const;

private:
    void DrawThumbnail(wxDC& dc, const wxRect& inner, const TarvelBitmap& thumbnail) const;
    // The top text stays between `left` and `right`, where the icons begin.
    void DrawBanners(wxDC& dc, const wxRect& inner, const Media& entry, int left, int right) const;
    std::vector<StaticBitmap> GetRemoteIcons(const LocationsManager& locations) const;

    const ClientOptions& options_;
    const KnownServices& services_;
    const int border_;
    const bool fill_;
    const wxFont font_;
    const std::shared_ptr<const TagSummaryGenerator> top_generator_;
    const std::shared_ptr<const TagSummaryGenerator> bottom_generator_;
};

}  // namespace tarvel::client
