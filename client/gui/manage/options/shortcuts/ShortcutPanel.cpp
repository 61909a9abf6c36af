#include "client/gui/manage/options/shortcuts/ShortcutPanel.h"

#include "client/core/ClientConstants.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/windows/ShortcutsHandler.h"

namespace tarvel::client {

ShortcutKeyboard::ShortcutKeyboard(wxWindow* parent, std::function<void()> on_capture) : TextCtrl(parent) {
    SetShortcut(Shortcut());
    SetMinSizeInCharacters(this, 22);
    // Only Tab is skipped, which leads on to the next control: neither the text box nor the dialog acts on other keys.
    Bind(wxEVT_CHAR_HOOK, [this, on_capture](wxKeyEvent& event) {
        if (event.GetKeyCode() == WXK_TAB && (event.GetModifiers() & ~wxMOD_SHIFT) == 0) return event.Skip();
        if (const auto shortcut = ConvertKeyEventToShortcut(event)) {
            SetShortcut(*shortcut);
            on_capture();
        }
    });
}

void ShortcutKeyboard::SetShortcut(const Shortcut& shortcut) {
    shortcut_ = shortcut;
    SetText(shortcut.ToString());
}

ShortcutMouseButton::ShortcutMouseButton(wxWindow* parent, std::function<void()> on_capture)
    : BetterButton(parent, "", [] {}) {
    SetShortcut({SHORTCUT_TYPE_MOUSE, SHORTCUT_MOUSE_LEFT});
    const auto capture = [this, on_capture](wxMouseEvent& event) {
        SetFocus();
        if (const auto shortcut = ConvertMouseEventToShortcut(event)) {
            SetShortcut(*shortcut);
            on_capture();
        }
    };
    for (const auto& type : {wxEVT_LEFT_DOWN, wxEVT_MIDDLE_DOWN, wxEVT_RIGHT_DOWN, wxEVT_LEFT_DCLICK,
                             wxEVT_MIDDLE_DCLICK, wxEVT_RIGHT_DCLICK, wxEVT_MOUSEWHEEL}) {
        Bind(type, capture);
    }
}

void ShortcutMouseButton::SetShortcut(const Shortcut& shortcut) {
    shortcut_ = shortcut;
    SetText(shortcut.ToString());
}

ShortcutPanel::ShortcutPanel(wxWindow* parent, const Shortcut& shortcut) : wxPanel(parent) {
    auto* note = WrappedText(this, "Mouse events only work for the duplicate and archive/delete filters atm!", 280);
    use_mouse_ = new wxRadioButton(this, wxID_ANY, "mouse", wxDefaultPosition, wxDefaultSize, wxRB_GROUP);
    use_keyboard_ = new wxRadioButton(this, wxID_ANY, "keyboard");
    mouse_ = new ShortcutMouseButton(this, [this] { use_mouse_->SetValue(true); });
    keyboard_ = new ShortcutKeyboard(this, [this] { use_keyboard_->SetValue(true); });

    auto* grid = new wxFlexGridSizer(2);
    grid->AddGrowableCol(1);
    grid->Add(use_mouse_, FLAGS_VCENTER);
    grid->Add(mouse_, FLAGS_EXPAND_PERPENDICULAR);
    grid->Add(use_keyboard_, FLAGS_VCENTER);
    grid->Add(keyboard_, FLAGS_EXPAND_PERPENDICULAR);
    SetSizer(Column({note, grid}));

    SetValue(shortcut);
    SetFocusLater(keyboard_);
}

Shortcut ShortcutPanel::GetValue() const {
    return use_mouse_->GetValue() ? mouse_->GetShortcut() : keyboard_->GetShortcut();
}

void ShortcutPanel::SetValue(const Shortcut& shortcut) {
    if (shortcut.GetShortcutType() == SHORTCUT_TYPE_MOUSE) {
        use_mouse_->SetValue(true);
        mouse_->SetShortcut(shortcut);
    } else {
        use_keyboard_->SetValue(true);
        keyboard_->SetShortcut(shortcut);
    }
}

}  // namespace tarvel::client
