#include "client/gui/pages/thumbnails/ThumbnailCanvas.h"

#include <algorithm>
#include <cairo.h>
#include <cmath>

#include <wx/dcmemory.h>
#include <wx/graphics.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/pages/thumbnails/ThumbnailList.h"
#include "client/gui/pages/thumbnails/ThumbnailPainter.h"
#include "client/gui/widgets/toolkit/BitmapManager.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/Globals.h"

namespace tarvel::client {

namespace {

constexpr double FRAME_DURATION = 1.0 / 60;
constexpr int FADE_FRAMES = 15;
constexpr double FRAME_OPACITY = 0.2;  // each frame blends this much of the tile over what is there

const MediaResultPtr& GetDisplayFile(const Media& entry) {
    return entry.GetDisplayMedia().GetMediaResult();
}

// A layer of wxGraphicsContext would copy the bitmap for each frame, so this uses cairo.
void BlendBitmap(wxMemoryDC& dc, const wxBitmap& bitmap, const wxRect& rect, double opacity) {
    auto* cairo = static_cast<cairo_t*>(dc.GetGraphicsContext()->GetNativeContext());
    cairo_save(cairo);
    cairo_translate(cairo, rect.x, rect.y);
    cairo_scale(cairo, static_cast<double>(rect.width) / bitmap.GetWidth(),
                static_cast<double>(rect.height) / bitmap.GetHeight());
    bitmap.SetSourceSurface(cairo, 0, 0);
    cairo_paint_with_alpha(cairo, opacity);
    cairo_restore(cairo);
}

}  // namespace

ThumbnailCanvas::ThumbnailCanvas(GUIContext& context, const ThumbnailList& list, Bytes page_key,
                                 const GridLayout& layout)
    : context_(context), list_(list), page_key_(std::move(page_key)), layout_(layout) {}

ThumbnailCanvas::~ThumbnailCanvas() {
    DirtyAllPages();
    ReleaseDirtyPages();
}

void ThumbnailCanvas::SetLayout(const GridLayout& layout, double scale) {
    const int width = layout.GetClientSize().x;
    if (!layout.HasSamePages(layout_) || width > page_width_ || scale != scale_) {
        DirtyAllPages();
        dirty_pages_.clear();  // nobody will ask the pool for the sizes that a window had while it was resized
        page_width_ = width;
    }
    if (layout.GetClientSize() != layout_.GetClientSize() || scale != scale_) view_ = wxBitmap();
    layout_ = layout;
    scale_ = scale;
}

wxRect ThumbnailCanvas::GetRectOnPage(size_t index) const {
    wxRect rect = layout_.GetTileRect(index);
    rect.y -= layout_.GetPageIndex(index) * layout_.GetPageHeight();
    return rect;
}

// ---- pages

void ThumbnailCanvas::Paint(wxDC& window_dc, int view_top, const wxRect& area) {
    const wxSize size = layout_.GetClientSize();
    const int page_height = layout_.GetPageHeight();
    const int first = view_top / page_height;
    const int last = (view_top + size.y) / page_height;
    for (int index = std::max(0, first - 1); index <= last + 1; ++index) PreparePage(index, first - 1, last + 1);

    if (!view_.IsOk()) view_ = context_.bitmaps().GetBitmap(size.x, size.y, 24, scale_);
    {
        wxMemoryDC dc(view_);
        dc.SetClippingRegion(area);
        for (int index = first; index <= last; ++index) {
            dc.DrawBitmap(clean_pages_.at(index).bitmap, 0, index * page_height - view_top);
        }
    }
    window_dc.DrawBitmap(view_, 0, 0);
}

// Takes the bitmap of a page outside the kept ones before it makes a new one.
void ThumbnailCanvas::PreparePage(int page_index, int first_kept, int last_kept) {
    if (clean_pages_.contains(page_index)) return;
    if (dirty_pages_.empty() && !clean_pages_.empty()) {
        if (const int top = clean_pages_.begin()->first; top < first_kept) {
            DirtyPage(top);
        } else if (const int bottom = clean_pages_.rbegin()->first; bottom > last_kept) {
            DirtyPage(bottom);
        }
    }
    Page& page = clean_pages_[page_index];
    if (dirty_pages_.empty()) {
        page.bitmap = context_.bitmaps().GetBitmap(page_width_, layout_.GetPageHeight(), 24, scale_);
    } else {
        page.bitmap = dirty_pages_.back();
        dirty_pages_.pop_back();
    }
    DrawPage(page_index, page);
}

void ThumbnailCanvas::DrawPage(int page_index, Page& page) {
    Colour background = context_.options().GetColour(COLOUR_THUMBGRID_BACKGROUND);
    if (TG::thumbnail_debug_mode && page_index % 2 == 0) background = GetLighterDarkerColour(background);
    wxMemoryDC dc(page.bitmap);
    dc.SetBackground(ToWx(background));
    dc.Clear();

    ThumbnailCache& cache = context_.thumbnail_cache();
    const ThumbnailPainter painter(context_);
    const auto [begin, end] = layout_.GetPageRange(page_index, list_.GetSortedMedia().size());
    for (size_t index = begin; index < end; ++index) {
        const Media& entry = *list_.GetSortedMedia()[index];
        const MediaResultPtr& file = GetDisplayFile(entry);
        const TarvelBitmapPtr thumbnail =
            faded_.contains(file->GetHashId()) ? cache.GetCachedThumbnail(*file) : nullptr;
        if (thumbnail) {
            painter.DrawTile(dc, GetRectOnPage(index), entry, ThumbnailList::IsSelected(entry), *thumbnail);
        } else {
            page.requested.push_back(file);
        }
    }
    cache.Waterfall(page_key_, page.requested);
}

void ThumbnailCanvas::DirtyPage(int page_index) {
    const Page page = std::move(clean_pages_.extract(page_index).mapped());
    dirty_pages_.push_back(page.bitmap);
    const auto [begin, end] = layout_.GetPageRange(page_index, SIZE_MAX);
    StopFades(begin, end);
    context_.thumbnail_cache().CancelWaterfall(page_key_, page.requested);
}

void ThumbnailCanvas::DirtyAllPages() {
    while (!clean_pages_.empty()) DirtyPage(clean_pages_.begin()->first);
}

void ThumbnailCanvas::ReleaseDirtyPages() {
    for (const wxBitmap& bitmap : std::exchange(dirty_pages_, {})) context_.bitmaps().ReleaseBitmap(bitmap);
    if (clean_pages_.empty()) context_.bitmaps().ReleaseBitmap(std::exchange(view_, {}));
}

// ---- fades

void ThumbnailCanvas::ForgetFaded() {
    faded_.clear();
}

void ThumbnailCanvas::RedrawMedia(const std::vector<size_t>& indices) {
    ThumbnailCache& cache = context_.thumbnail_cache();
    std::vector<MediaResultPtr> missing;
    for (const size_t index : indices) {
        auto page = clean_pages_.find(layout_.GetPageIndex(index));
        if (page == clean_pages_.end()) continue;
        const MediaResultPtr& file = GetDisplayFile(*list_.GetSortedMedia()[index]);
        if (const TarvelBitmapPtr thumbnail = cache.GetCachedThumbnail(*file)) {
            faded_.insert(file->GetHashId());
            StartFade(index, thumbnail);
        } else {
            missing.push_back(file);
            page->second.requested.push_back(file);
        }
    }
    cache.Waterfall(page_key_, missing);
}

void ThumbnailCanvas::FadeThumbnails(const std::vector<LoadedThumbnail>& thumbnails) {
    std::unordered_map<HashId, TarvelBitmapPtr> loaded;
    for (const auto& [file, bitmap] : thumbnails) {
        faded_.insert(file->GetHashId());
        loaded.emplace(file->GetHashId(), bitmap);
    }
    for (const auto& [page_index, page] : clean_pages_) {
        const auto [begin, end] = layout_.GetPageRange(page_index, list_.GetSortedMedia().size());
        for (size_t index = begin; index < end; ++index) {
            const auto found = loaded.find(GetDisplayFile(*list_.GetSortedMedia()[index])->GetHashId());
            if (found != loaded.end()) StartFade(index, found->second);
        }
    }
}

void ThumbnailCanvas::StartFade(size_t index, TarvelBitmapPtr thumbnail) {
    StopFades(index, index + 1);
    fades_[index] = {std::move(thumbnail), GetNowPrecise() - FRAME_DURATION};  // the first frame is due at once
}

wxBitmap ThumbnailCanvas::RenderTile(const ThumbnailPainter& painter, size_t index,
                                     const TarvelBitmap& thumbnail) const {
    const wxSize size = layout_.GetTileRect(index).GetSize();
    wxBitmap tile = context_.bitmaps().GetBitmap(size.x, size.y, 24, scale_);
    const Media& entry = *list_.GetSortedMedia()[index];
    wxMemoryDC dc(tile);
    painter.DrawTile(dc, wxRect(size), entry, ThumbnailList::IsSelected(entry), thumbnail);
    return tile;
}

void ThumbnailCanvas::StopFades(size_t begin, size_t end) {
    for (auto fade = fades_.lower_bound(begin); fade != fades_.end() && fade->first < end; fade = fades_.erase(fade)) {
        context_.bitmaps().ReleaseBitmap(fade->second.tile);
    }
}

std::vector<wxRect> ThumbnailCanvas::AdvanceFades(int view_top) {
    const double now = GetNowPrecise();
    const wxRect view(wxPoint(0, view_top), layout_.GetClientSize());
    auto get_frames_due = [now](const Fade& fade) {
        return static_cast<int>((now - fade.start_time) / FRAME_DURATION);
    };

    // When time runs out, the fades that are furthest behind have had their turn. Outside the view only the last frame
    // of a fade is drawn.
    std::vector<std::pair<int, size_t>> due;
    for (const auto& [index, fade] : fades_) {
        const int frames_due = get_frames_due(fade);
        const bool shows = frames_due >= FADE_FRAMES || layout_.GetTileRect(index).Intersects(view);
        if (shows && frames_due > fade.frames_drawn) due.emplace_back(fade.frames_drawn - frames_due, index);
    }
    std::ranges::sort(due);

    std::vector<wxRect> changed;
    const ThumbnailPainter painter(context_);
    std::map<int, wxMemoryDC> page_dcs;
    for (const auto& [lag, index] : due) {
        const int page_index = layout_.GetPageIndex(index);
        wxMemoryDC& dc = page_dcs.try_emplace(page_index, clean_pages_.at(page_index).bitmap).first->second;
        Fade& fade = fades_.at(index);
        if (!fade.tile.IsOk()) fade.tile = RenderTile(painter, index, *fade.thumbnail);
        const int frames_due = get_frames_due(fade);
        const wxRect rect = GetRectOnPage(index);
        if (frames_due >= FADE_FRAMES) {
            dc.DrawBitmap(fade.tile, rect.GetTopLeft());
            StopFades(index, index + 1);
        } else {
            BlendBitmap(dc, fade.tile, rect, 1 - std::pow(1 - FRAME_OPACITY, frames_due - fade.frames_drawn));
            fade.frames_drawn = frames_due;
        }
        changed.push_back(layout_.GetTileRect(index));
        if (TimeHasPassedPrecise(now + FRAME_DURATION / 2)) break;
    }
    return changed;
}

}  // namespace tarvel::client
