#pragma once

#include <wx/panel.h>
#include <wx/radiobut.h>

#include "client/core/commands/Shortcut.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/controls/Inputs.h"

namespace tarvel::client {

// Controls that capture a shortcut. Each calls `on_capture` after the user has given it a new one. GUI thread only.

// Shows the last key that was pressed in it.
class ShortcutKeyboard : public TextCtrl {
public:
    ShortcutKeyboard(wxWindow* parent, std::function<void()> on_capture);

    const Shortcut& GetShortcut() const { return shortcut_; }
    void SetShortcut(const Shortcut& shortcut);

private:
    Shortcut shortcut_;
};

// Shows the last mouse button or wheel turn that was used on it.
class ShortcutMouseButton : public BetterButton {
public:
    ShortcutMouseButton(wxWindow* parent, std::function<void()> on_capture);

    const Shortcut& GetShortcut() const { return shortcut_; }
    void SetShortcut(const Shortcut& shortcut);

private:
    Shortcut shortcut_;
};

// Both of them, with radio buttons that say which one counts.
class ShortcutPanel : public wxPanel {
public:
    ShortcutPanel(wxWindow* parent, const Shortcut& shortcut);

    Shortcut GetValue() const;
    void SetValue(const Shortcut& shortcut);

private:
    wxRadioButton* use_mouse_;
    wxRadioButton* use_keyboard_;
    ShortcutMouseButton* mouse_;
    ShortcutKeyboard* keyboard_;
};

}  // namespace tarvel::client
