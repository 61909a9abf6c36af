#include "client/gui/pages/thumbnails/MediaPanelThumbnails.h"

#include <wx/bookctrl.h>
#include <wx/dcclient.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/pages/thumbnails/MediaPanelActions.h"
#include "client/gui/pages/thumbnails/ThumbnailCanvas.h"
#include "client/gui/pages/thumbnails/ThumbnailMenu.h"
#include "client/gui/widgets/presses/InView.h"
#include "client/gui/widgets/windows/FileDrag.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "client/gui/widgets/windows/MenuKey.h"
#include "client/gui/widgets/windows/Menus.h"
#include "client/media/store/FileStoreTopics.h"
#include "foundation/runtime/RuntimeTopics.h"

namespace tarvel::client {

namespace {

constexpr int DRAG_THRESHOLD = 10;  // pixels

// The key of the main keyboard that does the same as this one.
int NormaliseKey(int key) {
    static const std::map<int, int> same_as = {{WXK_NUMPAD_UP, WXK_UP},         {WXK_NUMPAD_DOWN, WXK_DOWN},
                                               {WXK_NUMPAD_LEFT, WXK_LEFT},     {WXK_NUMPAD_RIGHT, WXK_RIGHT},
                                               {WXK_NUMPAD_HOME, WXK_HOME},     {WXK_NUMPAD_END, WXK_END},
                                               {WXK_NUMPAD_PAGEUP, WXK_PAGEUP}, {WXK_NUMPAD_PAGEDOWN, WXK_PAGEDOWN},
                                               {WXK_NUMPAD_DELETE, WXK_DELETE}, {WXK_NUMPAD_ENTER, WXK_RETURN}};
    if (PLATFORM_OSX && key == WXK_BACK) return WXK_DELETE;
    const auto found = same_as.find(key);
    return found == same_as.end() ? key : found->second;
}

// Shows the next or previous tab of the notebook around this window.
void TurnTabs(const wxWindow& window, bool forward) {
    for (wxWindow* parent = window.GetParent(); parent; parent = parent->GetParent()) {
        if (auto* notebook = dynamic_cast<wxBookCtrlBase*>(parent)) return notebook->AdvanceSelection(forward);
    }
}

}  // namespace

MediaPanelThumbnails::MediaPanelThumbnails(wxWindow* parent, GUIContext& context, Bytes page_key,
                                           ServiceKey file_service_key,
                                           const std::vector<MediaResultPtr>& media_results)
    : MediaPanel(parent, context, std::move(page_key), std::move(file_service_key), media_results),
      canvas_(std::make_unique<ThumbnailCanvas>(context, list_, GetPageKey(), MakeLayout())) {
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    EnableScrolling(false, false);  // each frame is composed anew, so moving the old pixels gains nothing
    UpdateLayout();

    Bind(wxEVT_PAINT, &MediaPanelThumbnails::EventPaint, this);
    Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        UpdateLayout();
        event.Skip();
    });
    Bind(wxEVT_LEFT_DOWN, &MediaPanelThumbnails::EventLeftDown, this);
    Bind(wxEVT_LEFT_UP, &MediaPanelThumbnails::EventLeftUp, this);
    Bind(wxEVT_MOTION, &MediaPanelThumbnails::EventDrag, this);
    Bind(wxEVT_LEFT_DCLICK, &MediaPanelThumbnails::EventMouseFullScreen, this);
    Bind(wxEVT_MIDDLE_DOWN, &MediaPanelThumbnails::EventMouseFullScreen, this);
    Bind(wxEVT_RIGHT_DOWN, &MediaPanelThumbnails::EventShowMenu, this);
    Bind(wxEVT_KEY_DOWN, &MediaPanelThumbnails::EventKeyDown, this);
    OpenMenuByKey(this, [this] {
        // Most items need a focused file. A click on the grid leaves one, but Ctrl+A does not.
        if (!list_.GetFocusedMedia() && list_.HasSelection()) list_.SetFocusedMedia(list_.GetSelectedMedia().front());
        ShowPopupMenu(this, ThumbnailMenu(*this, context_).Build());
    });

    tasks_.Subscribe(topic::set_focus, std::bind_front(&MediaPanelThumbnails::SetFocusedMedia, this));
    tasks_.Subscribe(topic::waterfall_thumbnails, std::bind_front(&MediaPanelThumbnails::WaterfallThumbnails, this));
    tasks_.Subscribe(topic::new_thumbnails, [this](const std::vector<Hash>& hashes) {
        RedrawEntries(list_.GetMedia({hashes.begin(), hashes.end()}));
    });
    tasks_.Subscribe(topic::redraw_all_thumbnails, [this] { ThumbnailsResized(); });
    tasks_.Subscribe(topic::notify_new_options, [this] {
        UpdateLayout();
        RedrawAll();
    });
    tasks_.Subscribe(topic::memory_maintenance_pulse,
                     [this] { IsCurrentPage() ? canvas_->ReleaseDirtyPages() : ReleasePages(); });
}

MediaPanelThumbnails::~MediaPanelThumbnails() = default;

// The page's next grid asks the thumbnail cache under the same page key, so this one withdraws its requests now and
// makes no more.
void MediaPanelThumbnails::ClearPageKey() {
    MediaPanel::ClearPageKey();
    retired_ = true;
    ReleasePages();
}

void MediaPanelThumbnails::PageHidden() {
    MediaPanel::PageHidden();
    ReleasePages();
}

// ---- geometry

const GridLayout& MediaPanelThumbnails::layout() const {
    return canvas_->GetLayout();
}

GridLayout MediaPanelThumbnails::MakeLayout() const {
    return {context_.options(), *context_.legacy_options().Load(), GetClientSize()};
}

void MediaPanelThumbnails::UpdateLayout() {
    canvas_->SetLayout(MakeLayout(), GetContentScaleFactor());
    int scroll_unit = 0;
    GetScrollPixelsPerUnit(nullptr, &scroll_unit);
    if (scroll_unit != layout().GetScrollUnit()) SetScrollRate(0, layout().GetScrollUnit());
    RecalculateVirtualSize();
    Refresh();
}

void MediaPanelThumbnails::RecalculateVirtualSize() {
    const wxSize size(layout().GetClientSize().x, layout().GetVirtualHeight(GetSortedMedia().size()));
    if (size.x > 0 && layout().GetClientSize().y > 0 && size != GetVirtualSize()) SetVirtualSize(size);
}

int MediaPanelThumbnails::GetViewTop() const {
    return layout().ClampViewStart(GetViewStart().y, GetSortedMedia().size()) * layout().GetScrollUnit();
}

wxRect MediaPanelThumbnails::GetTileRect(size_t index) const {
    wxRect rect = layout().GetTileRect(index);
    rect.y -= GetViewTop();
    return rect;
}

MediaPtr MediaPanelThumbnails::GetThumbnailUnderMouse(const wxMouseEvent& event) const {
    const auto index = layout().HitTest(event.GetPosition() + wxPoint(0, GetViewTop()), GetSortedMedia().size());
    return index ? GetSortedMedia()[*index] : nullptr;
}

void MediaPanelThumbnails::GoTo(const MediaPtr& entry, bool shift) {
    if (!entry) return;
    shift ? list_.HitMedia(entry, false, true) : list_.SelectOnly(entry);
    Scroll(-1, layout().GetViewStartShowing(list_.GetMediaIndex(*entry), GetViewTop() / layout().GetScrollUnit()));
}

// ---- drawing

void MediaPanelThumbnails::EventPaint(wxPaintEvent&) {
    wxPaintDC dc(this);
    if (retired_) return;
    // A scroll bar that appears changes the client size without a size event.
    if (GetClientSize() != layout().GetClientSize()) UpdateLayout();
    canvas_->Paint(dc, GetViewTop(), GetUpdateRegion().GetBox());
}

void MediaPanelThumbnails::RedrawMedia(const std::vector<size_t>& indices) {
    if (indices.empty()) return;
    if (!IsCurrentPage()) return RedrawAll();
    canvas_->RedrawMedia(indices);
    StartAnimation();
}

void MediaPanelThumbnails::RedrawAll() {
    canvas_->DirtyAllPages();
    RecalculateVirtualSize();
    Refresh();
}

void MediaPanelThumbnails::ShowNewMedia(const std::vector<MediaSingletonPtr>& appended) {
    RecalculateVirtualSize();
    std::vector<MediaResultPtr> files;
    for (const MediaSingletonPtr& file : appended) files.push_back(file->GetMediaResult());
    context_.thumbnail_cache().Waterfall(GetPageKey(), files);
}

void MediaPanelThumbnails::WaterfallThumbnails(const Bytes& page_key, const std::vector<LoadedThumbnail>& thumbnails) {
    if (page_key != GetPageKey()) return;
    if (!IsCurrentPage()) RedrawAll();  // the tiles are drawn without a fade when the page is shown
    canvas_->FadeThumbnails(thumbnails);
    StartAnimation();
}

void MediaPanelThumbnails::ThumbnailsResized() {
    canvas_->ForgetFaded();
    UpdateLayout();
    RedrawAll();
}

// Their bitmaps take much memory on a large screen.
void MediaPanelThumbnails::ReleasePages() {
    canvas_->DirtyAllPages();
    canvas_->ReleaseDirtyPages();
}

bool MediaPanelThumbnails::IsFading() const {
    return canvas_->IsFading();
}

void MediaPanelThumbnails::StartAnimation() {
    if (!IsFading() || !context_.main_window()) return;
    context_.main_window()->RegisterAnimationUpdateWindow(this, [this] { TIMERAnimationUpdate(); });
}

void MediaPanelThumbnails::TIMERAnimationUpdate() {
    const int view_top = GetViewTop();
    for (wxRect rect : canvas_->AdvanceFades(view_top)) {
        rect.y -= view_top;
        if (rect.Intersects(GetClientRect())) RefreshRect(rect, false);
    }
    if (!IsFading()) context_.main_window()->UnregisterAnimationUpdateWindow(this);
}

void MediaPanelThumbnails::SetFocusedMedia(const Bytes& page_key, const MediaPtr& media) {
    if (page_key != GetPageKey()) return;
    if (!media) return list_.SetFocusedMedia(nullptr);
    // The media belongs to a viewer's list.
    for (const MediaPtr& entry : list_.GetMedia({media->GetHash()})) GoTo(entry, false);
}

// ---- the mouse

void MediaPanelThumbnails::EventLeftDown(wxMouseEvent& event) {
    SetFocus();
    drag_start_ = ClientToScreen(event.GetPosition());
    const MediaPtr entry = GetThumbnailUnderMouse(event);
    pressed_ = event.CmdDown() || event.ShiftDown() ? nullptr : entry;
    list_.HitMedia(entry, event.CmdDown(), event.ShiftDown());
}

// What the preview shows is then what "delete" means.
void MediaPanelThumbnails::EventLeftUp(wxMouseEvent& event) {
    event.Skip();
    const MediaPtr entry = std::exchange(pressed_, nullptr);
    if (entry && list_.HasMedia(*entry)) list_.SelectOnly(entry);
}

void MediaPanelThumbnails::EventDrag(wxMouseEvent& event) {
    event.Skip();
    if (!event.LeftIsDown()) {
        drag_start_.reset();
        pressed_.reset();
    }
    if (!drag_start_) return;
    const wxPoint distance = ClientToScreen(event.GetPosition()) - *drag_start_;
    if (std::abs(distance.x) <= DRAG_THRESHOLD && std::abs(distance.y) <= DRAG_THRESHOLD) return;
    drag_start_.reset();
    pressed_.reset();

    const std::vector<MediaResultPtr> files = list_.GetSelectedFiles(OnlyFiles(DISCRIMINANT_LOCAL));
    if (files.empty()) return;
    event.Skip(false);
    const auto report = [&context = context_, page_key = GetPageKey()] {
        context.publisher().pub(topic::media_focus_went_to_external_program, page_key);
    };
    DoFileExportDragDrop(this, context_, GetPageKey(), files, event.AltDown(), report);
}

void MediaPanelThumbnails::EventMouseFullScreen(wxMouseEvent& event) {
    const MediaPtr entry = GetThumbnailUnderMouse(event);
    if (!entry) return;
    const LocationsManager::Ptr locations = entry->GetLocationsManager();
    if (locations->IsLocal()) {
        actions().FullScreen(entry);
    } else if (!locations->GetCurrentRemote().empty()) {
        actions().Download(entry->GetHashes());
    }
}

void MediaPanelThumbnails::EventShowMenu(wxMouseEvent& event) {
    SetFocus();
    list_.HitMedia(GetThumbnailUnderMouse(event), event.CmdDown(), event.ShiftDown());
    ShowPopupMenu(this, ThumbnailMenu(*this, context_).Build());
}

// ---- the keyboard. The shortcut set "media" has had its turn already.

void MediaPanelThumbnails::EventKeyDown(wxKeyEvent& event) {
    const int key = NormaliseKey(event.GetKeyCode());
    const bool plain = event.GetModifiers() == wxMOD_NONE;
    const bool shift = event.GetModifiers() == wxMOD_SHIFT;
    const bool ctrl = event.GetModifiers() == wxMOD_CMD;

    if ((plain || shift) && MoveFocusedThumbnail(key, shift)) return;
    if (IsKeyRepeat() && (key == WXK_DELETE || key == WXK_RETURN)) return;
    if (plain && key == WXK_DELETE) return actions().Delete();
    if (shift && key == WXK_DELETE) return actions().Undelete();
    if (plain && key == WXK_RETURN) return actions().FullScreen();
    if (key == WXK_ESCAPE) return list_.SelectNone();
    if (ctrl && key == 'A') return list_.SelectAll();
    if (ctrl && key == WXK_SPACE) return list_.HitMedia(MediaPtr(list_.GetFocusedMedia()), true, false);
    // The toolkit turns the tabs with these from other controls, but here it would scroll.
    if (ctrl && (key == WXK_PAGEUP || key == WXK_PAGEDOWN)) return TurnTabs(*this, key == WXK_PAGEDOWN);
    if (!HandleAsNavigationKey(event)) event.Skip();
}

// Returns whether the key is one that moves the focus.
bool MediaPanelThumbnails::MoveFocusedThumbnail(int key, bool shift) {
    auto step = [this](int rows, int columns) { return list_.GetMoveTarget(rows, columns, layout().GetNumColumns()); };
    MediaPtr target;
    switch (key) {
        case WXK_UP:
            target = step(-1, 0);
            break;
        case WXK_DOWN:
            target = step(1, 0);
            break;
        case WXK_LEFT:
            target = step(0, -1);
            break;
        case WXK_RIGHT:
            target = step(0, 1);
            break;
        case WXK_PAGEUP:
            target = step(-layout().GetRowsPerPage(), 0);
            break;
        case WXK_PAGEDOWN:
            target = step(layout().GetRowsPerPage(), 0);
            break;
        case WXK_HOME:
            target = list_.GetFirst();
            break;
        case WXK_END:
            target = list_.GetLast();
            break;
        default:
            return false;
    }
    GoTo(target, shift);
    return true;
}

}  // namespace tarvel::client
