#include "client/gui/widgets/controls/Inputs.h"

#include <algorithm>
#include <limits>

#include <gtk/gtk.h>

#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

int ToInt(int64_t value) {
    return static_cast<int>(
        std::clamp<int64_t>(value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}

// The event goes on, so that every callback of a control is called.
template <class EventType>
void CallOnEvent(wxWindow* control, const EventType& type, std::function<void()> callback) {
    control->Bind(type, [callback = std::move(callback)](wxEvent& event) {
        event.Skip();
        callback();
    });
}

// A line that was copied as a whole ends with a line break, which nobody sees in a box of one line, and for which a box
// of numbers refuses the text. Someone who pastes nothing but a line break means it.
void InsertWithoutLastLineBreaks(GtkEditable* box, const char* text, int length, int* position, gpointer) {
    const std::string_view inserted(text, static_cast<size_t>(length));
    const size_t size = inserted.find_last_not_of("\r\n") + 1;
    if (size == 0 || size == inserted.size()) return;
    g_signal_stop_emission_by_name(box, "insert-text");
    gtk_editable_insert_text(box, text, static_cast<int>(size), position);
}

void DropPastedLineBreaks(const wxControl& box) {
    g_signal_connect(box.GetHandle(), "insert-text", G_CALLBACK(InsertWithoutLastLineBreaks), nullptr);
}

}  // namespace

TextCtrl::TextCtrl(wxWindow* parent, std::string_view text, long style)
    : wxTextCtrl(parent, wxID_ANY, ToWx(text), wxDefaultPosition, wxDefaultSize, style) {
    if (!IsSingleLine()) return;
    DropPastedLineBreaks(*this);
    // The larger the font, the lower wxWidgets makes a box, until that cuts the letters off.
    constexpr int frame_height = 6;
    SetMinSize({-1, std::max(GetBestSize().y, GetCharHeight() + frame_height)});
}

std::string TextCtrl::GetText() const {
    return FromWx(GetValue());
}

void TextCtrl::SetText(std::string_view text) {
    // A stored text stays as it is.
    const auto handler = reinterpret_cast<gpointer>(InsertWithoutLastLineBreaks);
    g_signal_handlers_block_by_func(GetHandle(), handler, nullptr);
    ChangeValue(ToWx(text));
    g_signal_handlers_unblock_by_func(GetHandle(), handler, nullptr);
}

void TextCtrl::OnChange(std::function<void()> callback) {
    CallOnEvent(this, wxEVT_TEXT, std::move(callback));
}

void TextCtrl::OnEnter(std::function<void()> callback) {
    SetWindowStyleFlag(GetWindowStyleFlag() | wxTE_PROCESS_ENTER);
    Bind(wxEVT_TEXT_ENTER,
         [this, callback = std::move(callback)](wxCommandEvent&) { RunUnlessVetoed(this, std::function(callback)); });
}

SaneMultilineTextCtrl::SaneMultilineTextCtrl(wxWindow* parent, std::string_view text, long style,
                                             wxSize min_columns_and_rows)
    : TextCtrl(parent, text, style | wxTE_MULTILINE) {
    SetMinSizeInCharacters(this, min_columns_and_rows.x, min_columns_and_rows.y);
    Bind(wxEVT_KEY_DOWN, [this](wxKeyEvent& event) {
        if (event.GetModifiers() != wxMOD_CMD || event.GetKeyCode() != 'A') return event.Skip();
        SelectAll();
    });
}

CheckBox::CheckBox(wxWindow* parent, std::string_view label, bool value)
    : wxCheckBox(parent, wxID_ANY, ToWxLabel(label)) {
    wxCheckBox::SetValue(value);
}

void CheckBox::OnChange(std::function<void()> callback) {
    CallOnEvent(this, wxEVT_CHECKBOX, std::move(callback));
}

SpinCtrl::SpinCtrl(wxWindow* parent, int64_t min, int64_t max, int64_t value)
    : wxSpinCtrl(parent, wxID_ANY, {}, wxDefaultPosition, wxDefaultSize, wxSP_ARROW_KEYS, ToInt(min),
                 ToInt(std::max({min, max, value})), ToInt(std::max(min, value))) {
    SetMinSize({std::max(GetBestSize().x, GetSizeFromText("0000").x), -1});  // most get the same width
    DropPastedLineBreaks(*this);
    IgnoreWheelUnlessFocused(this);
}

void SpinCtrl::OnChange(std::function<void()> callback) {
    CallOnEvent(this, wxEVT_SPINCTRL, std::move(callback));
}

SpinCtrlDouble::SpinCtrlDouble(wxWindow* parent, double min, double max, double value, double step, int digits)
    : wxSpinCtrlDouble(parent, wxID_ANY, {}, wxDefaultPosition, wxDefaultSize, wxSP_ARROW_KEYS, min, max, min, step) {
    SetDigits(static_cast<unsigned>(digits));
    SetValue(value);
    DropPastedLineBreaks(*this);
    IgnoreWheelUnlessFocused(this);
}

PathCtrl::PathCtrl(wxWindow* parent, PathRequest::Kind kind, const std::filesystem::path& path, std::string wildcard)
    : wxPanel(parent), text_(new TextCtrl(this)) {
    SetValue(path);
    SetMinSizeInCharacters(text_, 24);
    auto* browse = new BetterButton(this, "browse", [this, kind, wildcard = std::move(wildcard)] {
        const auto alive = GetWindowToken(this);
        const char* message = kind == PathRequest::Kind::FOLDER ? "Select a directory." : "Select a file.";
        std::optional<std::filesystem::path> path;
        if (kind == PathRequest::Kind::SAVE_FILE) {
            path = ChooseFileToWrite(this, message, GetValue(), wildcard);
        } else if (const auto paths = ChoosePaths(this, {kind, message, GetValue(), wildcard}); !paths.empty()) {
            path = paths.front();
        }
        if (!path || alive.expired()) return;
        SetValue(*path);
        wxTextEntryBase::SendTextUpdatedEvent(text_);
    });
    SetSizer(Row({{text_, wxSizerFlags(1).Expand()}, Gap(4), {browse, FLAGS_EXPAND_SIZER_PERPENDICULAR}}));
}

std::filesystem::path PathCtrl::GetValue() const {
    const std::string text = text_->GetText();
    return text == text_of_path_ ? path_ : std::filesystem::path(ReplaceHome(text));
}

void PathCtrl::SetValue(const std::filesystem::path& path) {
    text_->SetText(path.string());
    path_ = path;
    text_of_path_ = text_->GetText();
}

}  // namespace tarvel::client
