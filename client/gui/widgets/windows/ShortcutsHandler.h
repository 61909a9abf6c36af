#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <wx/event.h>
#include <wx/window.h>

#include "client/core/commands/ApplicationCommand.h"
#include "client/core/commands/Shortcut.h"

// From key and mouse events to application commands. GUI thread only.

namespace tarvel::client {

// For events of wxEVT_CHAR_HOOK or wxEVT_KEY_DOWN; wxEVT_CHAR has other key codes.
std::optional<Shortcut> ConvertKeyEventToShortcut(const wxKeyEvent& event);
std::optional<Shortcut> ConvertMouseEventToShortcut(const wxMouseEvent& event);
// One wxACCEL_… flag (alt before ctrl before shift) and the key code.
std::pair<int, int> ConvertKeyEventToSimpleTuple(const wxKeyEvent& event);

// True for a wheel event, and when the focus is in the window's own top-level window or in a child top-level window
// for which `may_pass_up` is true.
bool IShouldCatchShortcutEvent(wxWindow* window, const wxEvent* event = nullptr,
                               const std::function<bool(wxWindow* focused_tlp)>& may_pass_up = {});

// A member of a window that reacts to shortcuts:
//
//     ShortcutsHandler shortcuts_{this, {"media"}, [this](auto& command) { return ProcessApplicationCommand(command);
//     }};
//
// The first of the named sets that maps a key decides. A key whose command is not processed goes on to the window. One
// that is held down repeats only the REPEATING_ACTIONS. One that types text into a text box is no shortcut.
class ShortcutsHandler : public wxEvtHandler {  // so that the toolkit unbinds it when it is destroyed
public:
    using ProcessCommand = std::function<bool(const ApplicationCommand&)>;  // returns whether it was processed

    ShortcutsHandler(wxWindow* window, std::vector<std::string> set_names, ProcessCommand process);
    ShortcutsHandler(const ShortcutsHandler&) = delete;
    ShortcutsHandler& operator=(const ShortcutsHandler&) = delete;

    void AddShortcuts(const std::string& set_name);  // last, unless it is there
    void RemoveShortcuts(const std::string& set_name);
    void SetShortcuts(std::vector<std::string> set_names) { set_names_ = std::move(set_names); }

    void EventMouse(wxMouseEvent& event);  // for windows that forward their mouse events; skips what is not processed
    bool ProcessShortcut(const Shortcut& shortcut, const std::optional<Shortcut>& alias = std::nullopt);

private:
    void EventCharHook(wxKeyEvent& event);

    wxWindow* const window_;
    std::vector<std::string> set_names_;
    const ProcessCommand process_;
};

}  // namespace tarvel::client
