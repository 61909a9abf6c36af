#include "client/gui/pages/viewer/Canvas.h"

#include <algorithm>

#include <wx/dcclient.h>
#include <wx/dcmemory.h>
#include <wx/utils.h>

#include "client/core/commands/ShortcutsManager.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/gui/manage/tags/ManageTagsPanel.h"
#include "client/gui/manage/tags/ManageURLsPanel.h"
#include "client/gui/pages/commands/CopyCommands.h"
#include "client/gui/pages/commands/FileCommands.h"
#include "client/gui/pages/commands/MediaMenus.h"
#include "client/gui/pages/commands/URLCommands.h"
#include "client/gui/pages/viewer/MediaContainer.h"
#include "client/gui/widgets/dialogs/DialogManageRatings.h"
#include "client/gui/widgets/presses/InView.h"
#include "client/gui/widgets/questions/ContentCommands.h"
#include "client/gui/widgets/toolkit/BitmapManager.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/toolkit/CurrentEvent.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/Clock.h"
#include "foundation/base/model/Keys.h"

namespace tarvel::client {

namespace {

// Resizing needs a few source pixels around the visible ones, and those grow with the zoom.
constexpr double MAX_ZOOM = 128;
constexpr int MAX_MEDIA_LENGTH = 4'000'000;  // cairo's coordinates end at 2^23

// Where the pointer was on the screen when the event that is being handled came. Since then, a drag may have moved the
// picture to which the event's position refers.
wxPoint GetPointerOfEvent(wxPoint otherwise) {
    const GdkEventPtr event(gtk_get_current_event(), gdk_event_free);
    double x = 0, y = 0;
    return event && gdk_event_get_root_coords(event.get(), &x, &y) ? wxPoint(wxRound(x), wxRound(y)) : otherwise;
}

}  // namespace

bool UpdatesTouchFile(const ServiceKeysToContentUpdates& updates, const Hash& hash) {
    return std::ranges::any_of(updates, [&](const auto& of_service) {
        return std::ranges::any_of(of_service.second, [&](auto& update) { return update.GetHashes().contains(hash); });
    });
}

Canvas::Canvas(wxWindow* parent, GUIContext& context, ViewType view_type)
    : context_(context),
      canvas_key_(GenerateKey()),
      view_type_(view_type),
      custom_shortcut_names_(context.options().GetStringList("default_media_viewer_custom_shortcuts")) {
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    Create(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxBORDER_NONE | wxWANTS_CHARS);
    SetMinSize({1, 1});  // or it would stay as large as what lies on it, when its window gets smaller
    media_container_ = new MediaContainer(this, context, [this] { BeginDrag(); });

    AddCommands();
    shortcuts_.emplace(this, reserved_shortcut_names_,
                       [this](const ApplicationCommand& command) { return ProcessApplicationCommand(command); });
    UpdateShortcutNames();

    Bind(wxEVT_CHAR_HOOK, &Canvas::EventCharHook, this);  // bound after the shortcuts, so it runs before them
    Bind(wxEVT_PAINT, &Canvas::EventPaint, this);
    Bind(wxEVT_SIZE, &Canvas::EventResize, this);
    BindMouseEvents(this, [this](wxMouseEvent& event) { EventMouse(event); });

    tasks_.Subscribe(topic::canvas_application_command, [this](const ApplicationCommand& command, const Bytes& key) {
        if (key == canvas_key_) tasks_.Post([this, command] { ProcessApplicationCommand(command); });
    });
    OnCanvasTopic(topic::canvas_manage_tags,
                  [this] { ProcessApplicationCommand(ApplicationCommand("manage_file_tags")); });
    tasks_.Subscribe(topic::notify_new_colourset, [this] { SetDirty(); });
    tasks_.Subscribe(topic::renamed_shortcut_sets, [this](const ShortcutSetNames& new_names) {
        custom_shortcut_names_ = RenameShortcutSets(custom_shortcut_names_, new_names);
        UpdateShortcutNames();
    });
}

void Canvas::CleanBeforeDestroy() {
    closing_ = true;
    SetMedia(nullptr);
    tasks_.CancelAll();
    if (canvas_bitmap_.IsOk()) context_.bitmaps().ReleaseBitmap(std::exchange(canvas_bitmap_, {}));
}

// ---- the file

MediaViewerAction Canvas::GetShowAction(const Media* media) const {
    if (!media || media->IsCollection()) return MEDIA_VIEWER_ACTION_DO_NOT_SHOW;
    return view_type_ == ViewType::PREVIEW ? context_.options().GetPreviewShowAction(media->GetMime())
                                           : context_.options().GetMediaShowAction(media->GetMime());
}

void Canvas::SetMedia(const MediaPtr& media) {
    MediaSingletonPtr file;
    if (const std::vector<MediaSingletonPtr> files = media ? FlattenMedia({media}) : std::vector<MediaSingletonPtr>();
        !files.empty() && files[0]->GetLocationsManager()->IsLocal() &&
        !IsDoNotShowAction(GetShowAction(files[0].get()))) {
        file = files[0];
    }

    if (file != current_media_) {
        context_.ResetIdleTimer();
        SaveCurrentMediaViewTime();
        const MediaSingletonPtr previous = std::exchange(current_media_, file);
        wxSize size(0, 0);
        if (file) {
            const bool maintain = maintain_pan_and_zoom_ && previous;
            maintain ? MaintainZoom(*previous) : ReinitZoom();
            if (!maintain) CentreMedia();
            size = GetContainerSize(current_zoom_);
        }
        if (size.x > 0 && size.y > 0) {
            media_container_->SetMedia(file, {media_window_position_, size}, GetShowAction(file.get()),
                                       GetPrefetchedImage(file->GetHash()));
            PrefetchNeighbours();
        } else {
            media_container_->SetNoneMedia();
        }
    }
    context_.publisher().pub(topic::canvas_new_display_media, canvas_key_, current_media_);
    PublishIndexString();
    SetDirty();
}

void Canvas::PublishIndexString() {
    context_.publisher().pub(topic::canvas_new_index_string, canvas_key_, GetIndexString());
}

void Canvas::SaveCurrentMediaViewTime() {
    const int64_t now = GetNow();
    const int64_t seconds = now - std::exchange(current_media_start_time_, now);
    if (current_media_) context_.viewing_stats().FinishViewing(view_type_, current_media_->GetHash(), seconds);
}

// ---- commands

std::function<void()> Canvas::OnCurrentFile(FileAction action) {
    return [this, action = std::move(action)] {
        if (current_media_) action(MediaResultPtr(current_media_->GetMediaResult()));
    };
}

void Canvas::AddCommands() {
    const auto write = [this](ContentUpdateAction action) {
        return OnCurrentFile([this, action](auto& file) {
            if (file->GetInbox() == (action == CONTENT_UPDATE_ARCHIVE)) {
                WriteFilesUpdate(context_, COMBINED_LOCAL_FILE_SERVICE_KEY, action, {file->GetHash()});
            } else {  // probably changes nothing, so undoing it must not either; but an earlier key may be under way
                WriteContentUpdates(context_.db(), {{COMBINED_LOCAL_FILE_SERVICE_KEY,
                                                     {{CONTENT_TYPE_FILES, action, Hashes{file->GetHash()}}}}});
            }
        });
    };
    const auto step_zoom = [this](auto get_zoom) {
        return [this, get_zoom] {
            if (IsZoomable()) TryToChangeZoom(get_zoom(current_zoom_, canvas_zoom_, GetZoomRules(*current_media_)));
        };
    };
    commands_ = {
        {"manage_file_ratings", [this] { ManageRatings(); }},
        {"manage_file_tags", [this] { ManageTags(); }},
        {"manage_file_urls", [this] { ManageURLs(); }},
        {"manage_file_notes",
         [this] {
             ManageNotes(this, tasks_, [this] { return current_media_ ? current_media_->GetMediaResult() : nullptr; });
         }},
        {"open_known_url", OnCurrentFile([this](auto& file) { DoOpenKnownURLFromShortcut(this, context_, *file); })},
        {"archive_file", write(CONTENT_UPDATE_ARCHIVE)},
        {"inbox_file", write(CONTENT_UPDATE_INBOX)},
        {"copy_bmp", OnCurrentFile([this](auto& file) { CopyBMPToClipboard(this, context_, file); })},
        {"copy_file", OnCurrentFile([this](auto& file) { CopyFilesToClipboard(context_, {file}); })},
        {"copy_path", OnCurrentFile([this](auto& file) { CopyPathsToClipboard(context_, {file}); })},
        {"copy_sha256_hash",
         OnCurrentFile([this](auto& file) { CopyHashToClipboard(this, context_, file, "sha256"); })},
        {"delete_file", [this] { Delete(); }},
        {"open_file_in_external_program", OnCurrentFile([this](auto& file) {
             OpenExternally(context_, file);
             MediaFocusWentToExternalProgram();
         })},
        {"pan_up", [this] { DoManualPan(0, -1); }},
        {"pan_down", [this] { DoManualPan(0, 1); }},
        {"pan_left", [this] { DoManualPan(-1, 0); }},
        {"pan_right", [this] { DoManualPan(1, 0); }},
        {"pause_media", [this] { media_container_->Pause(); }},
        {"move_animation_to_previous_frame", [this] { media_container_->GotoPreviousOrNextFrame(-1); }},
        {"move_animation_to_next_frame", [this] { media_container_->GotoPreviousOrNextFrame(1); }},
        {"zoom_in", step_zoom(GetLargerZoom)},
        {"zoom_out", step_zoom(GetSmallerZoom)},
        {"switch_between_100_percent_and_canvas_zoom", [this] { ZoomSwitch(); }},
    };
}

bool Canvas::ProcessApplicationCommand(const ApplicationCommand& command, const std::optional<Bytes>& canvas_key) {
    if (closing_ || (canvas_key && *canvas_key != canvas_key_)) return false;
    const auto* name = std::get_if<std::string>(&command.GetData());
    const bool changes_file = !name || *name == "archive_file" || *name == "inbox_file" || *name == "delete_file";
    if (changes_file && !IsFileMeant()) return true;
    if (!name)
        return current_media_ && ApplyContentApplicationCommandToMedia(this, context_, command, {current_media_});
    const auto found = commands_.find(*name);
    if (found == commands_.end()) return false;
    const std::function<void()> action = found->second;  // the canvas may be destroyed while it runs
    action();
    return true;
}

void Canvas::OnCanvasTopic(const Topic<Bytes>& topic, std::function<void()> action) {
    // The action may show a dialog, and no other topic would be delivered until that is closed.
    tasks_.Subscribe(topic, [this, action = std::move(action)](const Bytes& canvas_key) {
        if (canvas_key == canvas_key_) tasks_.Post(action);
    });
}

bool Canvas::Delete(std::vector<MediaResultPtr> files, const std::optional<std::string>& default_reason,
                    const std::optional<ServiceKey>& file_service_key) {
    if (files.empty() && current_media_) files = {current_media_->GetMediaResult()};
    if (files.empty()) return false;
    const auto token = tasks_.token();
    GUIContext& context = context_;
    auto jobs = GetDeleteFilesJobs(this, context, files,
                                   default_reason.value_or("Deleted from Preview or Media Viewer."), file_service_key);
    if (!token.expired()) SetFocus();
    if (jobs) WriteDeleteJobs(context, std::move(*jobs));
    return jobs.has_value();
}

void Canvas::Undelete() {
    if (!current_media_ || !current_media_->GetLocationsManager()->IsTrashed()) return;
    const auto token = tasks_.token();
    UndeleteFiles(this, context_, {current_media_->GetHash()}, "Undelete this file?");
    if (!token.expired()) SetFocus();
}

void Canvas::ManageRatings() {
    if (!current_media_ || !HasRatingServices(context_)) return;
    DialogManageRatings(this, context_, {current_media_}).ShowModal();
}

void Canvas::ManageTags() {
    if (!current_media_) return;
    const auto take_focus = [this, token = tasks_.token()] {
        if (!token.expired()) TakeFocusForUser();
    };
    ShowManageTagsFrame(this, context_, LOCAL_FILE_SERVICE_KEY, current_media_, {canvas_key_, take_focus});
}

void Canvas::ManageURLs() {
    if (!current_media_) return;
    ManageInDialog<ManageURLsPanel>(this, "manage known urls", context_, std::vector<MediaPtr>{current_media_});
}

void Canvas::MediaFocusWentToExternalProgram() {
    if (!current_media_) return;
    if (current_media_->GetMime() == APPLICATION_FLASH) {
        media_container_->SetEmbedButton();
    } else {
        media_container_->Pause();
    }
}

// ---- shortcuts and input

void Canvas::AddReservedShortcuts(std::string name) {
    reserved_shortcut_names_.push_back(std::move(name));
    UpdateShortcutNames();
}

void Canvas::FlipActiveCustomShortcutName(const std::string& name) {
    if (std::erase(custom_shortcut_names_, name) == 0) custom_shortcut_names_.push_back(name);
    std::ranges::sort(custom_shortcut_names_);
    UpdateShortcutNames();
}

std::vector<std::string> Canvas::GetShortcutNames() const {
    std::vector<std::string> names(reserved_shortcut_names_.rbegin(), reserved_shortcut_names_.rend());
    names.insert(names.end(), custom_shortcut_names_.rbegin(), custom_shortcut_names_.rend());
    return names;
}

void Canvas::UpdateShortcutNames() {
    shortcuts_->SetShortcuts(GetShortcutNames());
}

bool Canvas::ProcessMouseShortcut(const wxMouseEvent& event) {
    const std::optional<Shortcut> shortcut = ConvertMouseEventToShortcut(event);
    return shortcut && shortcuts_->ProcessShortcut(*shortcut);
}

void Canvas::EventCharHook(wxKeyEvent& event) {
    event.Skip(closing_ || IsKeyRepeat() || !IShouldCatchShortcutEvent(this, &event) || !ProcessKey(event));
}

void Canvas::EventMouse(wxMouseEvent& event) {
    if (closing_) return;
    if (auto* source = dynamic_cast<wxWindow*>(event.GetEventObject()); source && source != this) {
        event.SetPosition(ScreenToClient(GetPointerOfEvent(source->ClientToScreen(event.GetPosition()))));
    }
    if (event.ButtonDown()) SetFocus();
    if (event.GetEventType() == wxEVT_MOUSEWHEEL) {
        // A touchpad sends many fractions of a notch, each of which would otherwise be a step.
        if (event.GetWheelAxis() != wxMOUSE_WHEEL_VERTICAL) return;
        if ((wheel_rotation_ > 0) != (event.GetWheelRotation() > 0)) wheel_rotation_ = 0;
        wheel_rotation_ += event.GetWheelRotation();
        if (std::abs(wheel_rotation_) < event.GetWheelDelta()) return;
        wheel_rotation_ = 0;
    }
    ProcessMouse(event);
}

void Canvas::TakeFocusForUser() {
    GetTLP(this)->Raise();
    SetFocus();
}

void Canvas::BeginDrag(std::optional<wxPoint> position) {
    last_drag_position_ = position ? *position : ScreenToClient(GetPointerOfEvent(wxGetMousePosition()));
    current_drag_is_touch_ = false;
}

bool Canvas::MouseIsOverMedia() const {
    return media_container_->IsShown() && media_container_->GetScreenRect().Contains(wxGetMousePosition());
}

bool Canvas::MouseIsNearAnimationBar() const {
    return media_container_->MouseIsNearAnimationBar();
}

// ---- zoom and position

ZoomRules Canvas::GetZoomRules(const Media& media) const {
    const MediaZoomOptions zoom = context_.options().GetMediaZoomOptions(media.GetMime());
    const bool preview = view_type_ == ViewType::PREVIEW;
    return {preview ? zoom.preview_scale_up : zoom.media_scale_up,
            preview ? zoom.preview_scale_down : zoom.media_scale_down, zoom.exact_zooms_only,
            context_.options().GetMediaZooms()};
}

CanvasZooms Canvas::CalculateZooms(const Media& media) const {
    return CalculateCanvasZooms(media, GetClientSize(), GetShowAction(&media), GetZoomRules(media));
}

// Empty if the options have changed so that the file must no longer be shown.
wxSize Canvas::GetContainerSize(double zoom) const {
    const MediaViewerAction action = GetShowAction(current_media_.get());
    if (IsDoNotShowAction(action)) return {0, 0};
    const auto [width, height] = context_.legacy_options().Load()->thumbnail_dimensions;
    return CalculateMediaContainerSize(*current_media_, zoom, action, {width, height});
}

void Canvas::ReinitZoom() {
    const CanvasZooms zooms = current_media_ ? CalculateZooms(*current_media_) : CanvasZooms();
    current_zoom_ = zooms.default_zoom;
    canvas_zoom_ = zooms.canvas_zoom;
    context_.publisher().pub(topic::canvas_new_zoom, canvas_key_, current_zoom_);
}

void Canvas::MaintainZoom(const Media& previous) {
    const int previous_width = previous.GetResolution().first;
    const int width = current_media_->GetResolution().first;
    if (previous_width <= 0 || width <= 0) return ReinitZoom();
    canvas_zoom_ = CalculateZooms(*current_media_).canvas_zoom;
    current_zoom_ = std::min(previous_width * current_zoom_ / width, std::max(MAX_ZOOM, canvas_zoom_));
    context_.publisher().pub(topic::canvas_new_zoom, canvas_key_, current_zoom_);
}

void Canvas::TryToChangeZoom(std::optional<double> zoom) {
    if (!zoom || *zoom > std::max(MAX_ZOOM, canvas_zoom_)) return;
    const wxSize old_size = CalculateMediaSize(*current_media_, current_zoom_);
    const wxSize new_size = CalculateMediaSize(*current_media_, *zoom);
    if (std::max(new_size.x, new_size.y) > MAX_MEDIA_LENGTH) return;
    if (*zoom < current_zoom_ && old_size == wxSize(1, 1)) return;
    if (current_media_->GetMime() == APPLICATION_FLASH) {
        const wxSize size = GetContainerSize(*zoom);
        if (size.x >= GetClientSize().x || size.y >= GetClientSize().y) return;
    }
    media_window_position_ += (old_size - new_size) / 2;
    current_zoom_ = *zoom;
    context_.publisher().pub(topic::canvas_new_zoom, canvas_key_, current_zoom_);
    PlaceContainer();
}

void Canvas::ZoomSwitch() {
    if (!IsZoomable() || (current_zoom_ == 1 && canvas_zoom_ == 1)) return;
    const double zoom = current_zoom_ == 1 ? canvas_zoom_ : 1;
    TryToChangeZoom(zoom);
    if (zoom <= canvas_zoom_) ResetMediaWindowCenterPosition();
}

void Canvas::DoManualPan(int x_step, int y_step) {
    if (!current_media_) return;
    wxSize size = GetContainerSize(current_zoom_);
    size.DecTo(GetClientSize());
    MoveMedia({x_step * (size.x / 12), y_step * (size.y / 12)});
}

void Canvas::MoveMedia(wxPoint delta) {
    media_window_position_ += delta;
    PlaceContainer();
}

void Canvas::CentreMedia() {
    media_window_position_ = GetCentredPosition(GetContainerSize(current_zoom_), GetClientSize());
    last_drag_position_.reset();
}

void Canvas::ResetMediaWindowCenterPosition() {
    CentreMedia();
    PlaceContainer();
}

void Canvas::PlaceContainer() {
    if (!current_media_) return;
    media_container_->Place({media_window_position_, GetContainerSize(current_zoom_)}, GetClientSize());
    SetDirty();  // what the background says depends on where the media are
}

// ---- painting

Colour Canvas::GetMediaBackgroundColour() const {
    return context_.options().GetColour(COLOUR_MEDIA_BACKGROUND);
}

void Canvas::SetDirty() {
    dirty_ = true;
    media_container_->SetMediaBackgroundColour(ToWx(GetMediaBackgroundColour()));
    Refresh();
}

void Canvas::EventResize(wxSizeEvent& event) {
    event.Skip();
    if (closing_ || std::exchange(last_size_, GetClientSize()) == GetClientSize()) return;
    in_view_.Begin();
    if (canvas_bitmap_.IsOk()) context_.bitmaps().ReleaseBitmap(std::exchange(canvas_bitmap_, {}));
    if (current_media_) {
        if (GetContainerSize(current_zoom_) != GetClientSize()) ReinitZoom();
        ResetMediaWindowCenterPosition();
        PrefetchNeighbours();
    }
    SetDirty();
}

void Canvas::EventPaint(wxPaintEvent&) {
    wxPaintDC paint_dc(this);
    const wxSize size = GetClientSize();
    if (closing_ || size.x <= 0 || size.y <= 0) return;
    // The toolkit asks for the background beneath every frame of a video.
    if (media_container_->IsShown() && media_container_->GetRect().Contains(GetUpdateClientRect())) return;

    if (!canvas_bitmap_.IsOk()) {
        canvas_bitmap_ = context_.bitmaps().GetBitmap(size.x, size.y, 24, GetContentScaleFactor());
        dirty_ = true;
    }
    if (std::exchange(dirty_, false)) {
        wxMemoryDC dc(canvas_bitmap_);
        dc.SetBackground(ToWx(GetMediaBackgroundColour()));
        dc.Clear();
        DrawBackgroundDetails(dc);
    }
    paint_dc.DrawBitmap(canvas_bitmap_, 0, 0);
}

}  // namespace tarvel::client
