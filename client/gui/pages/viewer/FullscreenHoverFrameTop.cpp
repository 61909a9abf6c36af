#include "client/gui/pages/viewer/FullscreenHoverFrameTop.h"

#include <algorithm>

#include "client/core/commands/ShortcutsManager.h"
#include "client/core/display/ViewTools.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/options/shortcuts/ManageShortcutsPanel.h"
#include "client/gui/pages/viewer/CanvasWithDetails.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/FileDrag.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/lists/MediaOptions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Texts between buttons have the room of a long value, so that the buttons never move under the pointer.
constexpr int INDEX_COLUMNS = 11, ZOOM_COLUMNS = 7;

void ShowBetweenButtons(BetterStaticText* text, const std::string& value, int columns) {
    text->SetText(value);
    SetMinSizeInCharacters(text, columns);
}

}  // namespace

FullscreenHoverFrameTop::FullscreenHoverFrameTop(Canvas& canvas, const std::vector<CommandButton>& before_index,
                                                 const std::vector<CommandButton>& after_index,
                                                 ArchiveButton archive_button)
    : FullscreenHoverFrame(canvas), archive_mode_(archive_button) {
    wxBoxSizer* left = Row();
    const auto add = [&](const std::vector<CommandButton>& buttons) {
        for (const CommandButton& button : buttons) {
            AddToSizer(left, NewCommandButton(button.icon, button.tooltip, button.command));
        }
    };
    add(before_index);
    index_text_ = new BetterStaticText(this, {}, wxALIGN_CENTRE_HORIZONTAL);
    AddToSizer(left, index_text_);
    add(after_index);

    wxSizer* centre = MakeCentreButtons();
    right_buttons_ = MakeRightButtons();
    title_text_ = new BetterStaticText(this, {}, wxST_ELLIPSIZE_END | wxALIGN_CENTRE_HORIZONTAL);
    info_text_ = new BetterStaticText(this, {}, wxST_ELLIPSIZE_END | wxALIGN_CENTRE_HORIZONTAL);
    first_row_ = Row({left, Stretch(), centre, Stretch(), right_buttons_});
    ShowBetweenButtons(index_text_, {}, INDEX_COLUMNS);
    ShowBetweenButtons(zoom_text_, {}, ZOOM_COLUMNS);
    index_width_ = index_text_->GetEffectiveMinSize().x;
    SetSizer(Column({first_row_, title_text_, info_text_}));
    one_row_size_ = GetSizer()->CalcMin();
    ArrangeButtons(true);
    two_rows_size_ = GetSizer()->CalcMin();
    canvas.Bind(wxEVT_SIZE, [this](wxSizeEvent& event) {
        event.Skip();
        ArrangeButtons(GetHoverLayout().top_has_two_rows);
    });

    tasks_.Subscribe(topic::canvas_new_index_string, [this](const Bytes& key, const std::string& index) {
        if (key == canvas_key_ && std::exchange(index_, index) != index) Invalidate();
    });
    tasks_.Subscribe(topic::canvas_new_zoom, [this](const Bytes& key, double zoom) {
        if (key == canvas_key_ && std::exchange(zoom_, zoom) != zoom) Invalidate();
    });
}

wxSizer* FullscreenHoverFrameTop::MakeCentreButtons() {
    const auto make = [this](const StaticBitmap& icon, std::string_view tooltip, std::function<void()> change_file) {
        return NewButton(icon, tooltip, [this, change_file] {
            if (canvas_.IsFileMeant()) change_file();
        });
    };
    archive_button_ =
        make(GlobalBMPs::archive, "archive", [this] { SendCommand(OffersArchive() ? "archive_file" : "inbox_file"); });
    trash_button_ = make(GlobalBMPs::delete_bmp, "send to trash", [this] { SendTopic(topic::canvas_delete); });
    delete_button_ = make(GlobalBMPs::trash_delete, "delete completely", [this] { SendTopic(topic::canvas_delete); });
    undelete_button_ = make(GlobalBMPs::undelete, "undelete", [this] { SendTopic(topic::canvas_undelete); });
    wxSizer* row = Row({archive_button_, trash_button_, delete_button_, undelete_button_});
    trash_button_->Hide();  // it and the delete button take turns in one place
    row->SetMinSize(row->CalcMin());
    return row;
}

wxSizer* FullscreenHoverFrameTop::MakeRightButtons() {
    zoom_text_ = new BetterStaticText(this, {}, wxALIGN_RIGHT);
    wxBoxSizer* row = Row({
        zoom_text_,
        NewCommandButton(GlobalBMPs::zoom_in, "zoom in", "zoom_in"),
        NewCommandButton(GlobalBMPs::zoom_out, "zoom out", "zoom_out"),
        NewCommandButton(GlobalBMPs::zoom_switch, "zoom switch", "switch_between_100_percent_and_canvas_zoom"),
        NewButton(GlobalBMPs::keyboard, "shortcuts", [this] { ShowShortcutMenu(); }),
        NewButton(GlobalBMPs::fullscreen_switch, "fullscreen switch",
                  [this] { SendTopic(topic::canvas_fullscreen_switch); }),
        NewCommandButton(GlobalBMPs::open_externally, "open externally", "open_file_in_external_program"),
    });
    wxWindow* drag = NewButton(GlobalBMPs::drag, "drag from here to export file", [] {});
    drag->Bind(wxEVT_LEFT_DOWN, [this](wxMouseEvent& event) { DragFile(event.AltDown()); });
    AddToSizer(row, drag);
    AddToSizer(row, NewButton(GlobalBMPs::stop, "close", [this] { SendTopic(topic::canvas_close); }));
    return row;
}

void FullscreenHoverFrameTop::ArrangeButtons(bool in_two_rows) {
    if (std::exchange(has_two_rows_, in_two_rows) == in_two_rows) return;
    if (in_two_rows) {
        first_row_->Detach(right_buttons_);
        GetSizer()->Insert(1, right_buttons_, FLAGS_SIZER_CENTER);
    } else {
        GetSizer()->Detach(right_buttons_);
        AddToSizer(first_row_, right_buttons_);
    }
    InvalidateBestSize();
    Layout();
}

void FullscreenHoverFrameTop::AddNeeds(HoverContents& contents) const {
    const wxSize long_index(std::max(index_text_->GetEffectiveMinSize().x - index_width_, 0), 0);
    contents.top = one_row_size_ + long_index;
    contents.top_in_two_rows = two_rows_size_ + long_index;
}

bool FullscreenHoverFrameTop::OffersArchive() const {
    return archive_mode_ == ArchiveButton::ALWAYS_ARCHIVES || !current_media_ || current_media_->HasInbox();
}

void FullscreenHoverFrameTop::UpdateControls() {
    ShowBetweenButtons(index_text_, index_, INDEX_COLUMNS);
    ShowBetweenButtons(zoom_text_, ConvertZoomToPercentage(zoom_), ZOOM_COLUMNS);
    ArrangeButtons(GetHoverLayout().top_has_two_rows);

    const bool archives = OffersArchive();
    SetBitmapButtonBitmap(archive_button_, archives ? GlobalBMPs::archive : GlobalBMPs::to_inbox);
    const char* command = archives ? "archive_file" : "inbox_file";
    if (archive_mode_ == ArchiveButton::ALWAYS_ARCHIVES) command = "archive_delete_filter_keep";  // does the same there
    archive_button_->SetToolTipWithShortcuts(archives ? "archive" : "return to inbox", command);
    const auto is_in = [this](const ServiceKey& service_key) {
        return current_media_ && current_media_->GetLocationsManager()->current.contains(service_key);
    };
    trash_button_->Show(is_in(LOCAL_FILE_SERVICE_KEY));
    delete_button_->Show(is_in(TRASH_SERVICE_KEY));
    undelete_button_->Show(is_in(TRASH_SERVICE_KEY));

    std::string title, info;
    if (current_media_) {
        title = GetMediaViewerTitle(context_, *current_media_);
        info = JoinTexts(current_media_->GetPrettyInfoLines(context_.services(), context_.media_options()), " | ");
    }
    title_text_->SetText(title);
    title_text_->Show(!title.empty());
    info_text_->SetText(info);
    info_text_->Show(!info.empty());
}

void FullscreenHoverFrameTop::ShowShortcutMenu() {
    wxMenu* menu = CreateMenu();
    AppendMenuItem(menu, "edit shortcuts", "Change the keyboard and mouse shortcuts.",
                   [this] { ManageInDialog<ManageShortcutsPanel>(&canvas_, "manage shortcuts", context_); });
    if (const std::vector<std::string> names = context_.shortcuts().GetCustomSetNames(); !names.empty()) {
        AppendSeparator(menu);
        wxMenu* current = AppendSubmenu(menu, "set current shortcuts");
        wxMenu* defaults = AppendSubmenu(menu, "set default shortcuts");
        const auto default_names = context_.options().GetStringList("default_media_viewer_custom_shortcuts");
        for (const std::string& name : names) {
            AppendMenuCheckItem(current, name, "Use this set in this viewer.",
                                std::ranges::count(canvas_.GetActiveCustomShortcutNames(), name) > 0,
                                [this, name] { canvas_.FlipActiveCustomShortcutName(name); });
            AppendMenuCheckItem(defaults, name, "Use this set in new viewers.",
                                std::ranges::count(default_names, name) > 0, [this, name, default_names] {
                                    std::vector<std::string> flipped = default_names;
                                    if (std::erase(flipped, name) == 0) flipped.push_back(name);
                                    std::ranges::sort(flipped);
                                    context_.options().SetStringList("default_media_viewer_custom_shortcuts", flipped);
                                    context_.SaveClientOptions();
                                });
        }
    }
    ShowPopupMenu(this, menu);
}

void FullscreenHoverFrameTop::DragFile(bool alt_down) {
    if (!current_media_) return;
    const auto pause = [this, token = tasks_.token()] {
        if (!token.expired()) SendCommand("pause_media");
    };
    DoFileExportDragDrop(this, context_, std::nullopt, {current_media_->GetMediaResult()}, alt_down, pause);
}

FullscreenHoverFrameTopNavigableList::FullscreenHoverFrameTopNavigableList(Canvas& canvas)
    : FullscreenHoverFrameTop(
          canvas, {{GlobalBMPs::first, "first", "view_first"}, {GlobalBMPs::previous, "previous", "view_previous"}},
          {{GlobalBMPs::next_bmp, "next", "view_next"}, {GlobalBMPs::last, "last", "view_last"}}) {}

FullscreenHoverFrameTopArchiveDeleteFilter::FullscreenHoverFrameTopArchiveDeleteFilter(Canvas& canvas)
    : FullscreenHoverFrameTop(canvas, {{GlobalBMPs::previous, "back", "archive_delete_filter_back"}},
                              {{GlobalBMPs::next_bmp, "skip", "archive_delete_filter_skip"}},
                              ArchiveButton::ALWAYS_ARCHIVES) {}

FullscreenHoverFrameTopDuplicatesFilter::FullscreenHoverFrameTopDuplicatesFilter(Canvas& canvas)
    : FullscreenHoverFrameTop(canvas,
                              {{GlobalBMPs::first, "go back a pair", "duplicate_filter_back"},
                               {GlobalBMPs::previous, "previous", "view_previous"}},
                              {{GlobalBMPs::next_bmp, "next", "view_next"},
                               {GlobalBMPs::last, "show a different pair", "duplicate_filter_skip"}}) {}

}  // namespace tarvel::client
