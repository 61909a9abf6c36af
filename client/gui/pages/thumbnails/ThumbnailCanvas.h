#pragma once

#include <map>
#include <unordered_set>
#include <vector>

#include <wx/bitmap.h>
#include <wx/dc.h>

#include "client/gui/pages/thumbnails/GridLayout.h"
#include "client/media/rendering/ThumbnailCache.h"

namespace tarvel::client {

class GUIContext;
class ThumbnailList;
class ThumbnailPainter;

// The picture of a thumbnail grid, kept as canvas pages: bitmaps of a few rows each, for the rows in view and those
// next to them. Painting never loads a thumbnail. A tile whose thumbnail is not in memory stays empty until the
// thumbnail cache has loaded it, and then fades in. GUI thread only.
//
// Pages and fades refer to entries by index, so the owner calls DirtyAllPages whenever entries move.
class ThumbnailCanvas {
public:
    ThumbnailCanvas(GUIContext& context, const ThumbnailList& list, Bytes page_key, const GridLayout& layout);
    ~ThumbnailCanvas();
    ThumbnailCanvas(const ThumbnailCanvas&) = delete;
    ThumbnailCanvas& operator=(const ThumbnailCanvas&) = delete;

    const GridLayout& GetLayout() const { return layout_; }
    void SetLayout(const GridLayout& layout, double scale);

    // Draws the view whose top is at this virtual position; only `area` of it has to be right.
    void Paint(wxDC& window_dc, int view_top, const wxRect& area);

    void DirtyAllPages();
    void ReleaseDirtyPages();  // to the bitmap pool
    void ForgetFaded();        // every tile will fade in again

    void RedrawMedia(const std::vector<size_t>& indices);
    void FadeThumbnails(const std::vector<LoadedThumbnail>& thumbnails);
    bool IsFading() const { return !fades_.empty(); }
    // Draws the frames that are due. Returns the virtual rectangles that have changed.
    std::vector<wxRect> AdvanceFades(int view_top);

private:
    struct Page {
        wxBitmap bitmap;
        std::vector<MediaResultPtr> requested;  // from the waterfall
    };
    struct Fade {
        TarvelBitmapPtr thumbnail;
        double start_time;
        wxBitmap tile = {};  // drawn at the first frame, within the time that a tick may take
        int frames_drawn = 0;
    };

    void PreparePage(int page_index, int first_kept, int last_kept);
    void DrawPage(int page_index, Page& page);
    void DirtyPage(int page_index);
    void StartFade(size_t index, TarvelBitmapPtr thumbnail);
    wxBitmap RenderTile(const ThumbnailPainter& painter, size_t index, const TarvelBitmap& thumbnail) const;
    void StopFades(size_t begin, size_t end);
    wxRect GetRectOnPage(size_t index) const;

    GUIContext& context_;
    const ThumbnailList& list_;
    const Bytes page_key_;
    GridLayout layout_;
    double scale_ = 1;
    int page_width_ = 0;  // stays when the window narrows

    std::map<int, Page> clean_pages_;
    std::vector<wxBitmap> dirty_pages_;
    wxBitmap view_;                 // GTK draws one bitmap onto a window far quicker than several
    std::map<size_t, Fade> fades_;  // by index; each lies on a clean page
    std::unordered_set<HashId> faded_;
};

}  // namespace tarvel::client
