#include "client/gui/widgets/windows/ShortcutsHandler.h"

#include <algorithm>

#include <fmt/format.h>
#include <wx/accel.h>

#include "client/core/commands/ShortcutsManager.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/presses/InView.h"
#include "client/gui/widgets/toolkit/CurrentEvent.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

constexpr std::pair<int, int> STORED_AND_TOOLKIT_CODES[] = {
    {SHORTCUT_KEY_BACK, WXK_BACK},
    {SHORTCUT_KEY_TAB, WXK_TAB},
    {SHORTCUT_KEY_RETURN, WXK_RETURN},
    {SHORTCUT_KEY_ESCAPE, WXK_ESCAPE},
    {SHORTCUT_KEY_DELETE, WXK_DELETE},
    {SHORTCUT_KEY_PAUSE, WXK_PAUSE},
    {SHORTCUT_KEY_END, WXK_END},
    {SHORTCUT_KEY_HOME, WXK_HOME},
    {SHORTCUT_KEY_LEFT, WXK_LEFT},
    {SHORTCUT_KEY_UP, WXK_UP},
    {SHORTCUT_KEY_RIGHT, WXK_RIGHT},
    {SHORTCUT_KEY_DOWN, WXK_DOWN},
    {SHORTCUT_KEY_INSERT, WXK_INSERT},
    {SHORTCUT_KEY_NUMPAD0, WXK_NUMPAD0},
    {SHORTCUT_KEY_MULTIPLY, WXK_MULTIPLY},
    {SHORTCUT_KEY_ADD, WXK_ADD},
    {SHORTCUT_KEY_SUBTRACT, WXK_SUBTRACT},
    {SHORTCUT_KEY_DIVIDE, WXK_DIVIDE},
    {SHORTCUT_KEY_F1, WXK_F1},
    {SHORTCUT_KEY_PAGEUP, WXK_PAGEUP},
    {SHORTCUT_KEY_PAGEDOWN, WXK_PAGEDOWN},
    {SHORTCUT_KEY_NUMPAD_ENTER, WXK_NUMPAD_ENTER},
    {SHORTCUT_KEY_NUMPAD_HOME, WXK_NUMPAD_HOME},
    {SHORTCUT_KEY_NUMPAD_LEFT, WXK_NUMPAD_LEFT},
    {SHORTCUT_KEY_NUMPAD_UP, WXK_NUMPAD_UP},
    {SHORTCUT_KEY_NUMPAD_RIGHT, WXK_NUMPAD_RIGHT},
    {SHORTCUT_KEY_NUMPAD_DOWN, WXK_NUMPAD_DOWN},
    {SHORTCUT_KEY_NUMPAD_PAGEUP, WXK_NUMPAD_PAGEUP},
    {SHORTCUT_KEY_NUMPAD_PAGEDOWN, WXK_NUMPAD_PAGEDOWN},
    {SHORTCUT_KEY_NUMPAD_END, WXK_NUMPAD_END},
    {SHORTCUT_KEY_NUMPAD_DELETE, WXK_NUMPAD_DELETE},
    {SHORTCUT_KEY_NUMPAD_MULTIPLY, WXK_NUMPAD_MULTIPLY},
    {SHORTCUT_KEY_NUMPAD_ADD, WXK_NUMPAD_ADD},
    {SHORTCUT_KEY_NUMPAD_SUBTRACT, WXK_NUMPAD_SUBTRACT},
    {SHORTCUT_KEY_NUMPAD_DECIMAL, WXK_NUMPAD_DECIMAL},
    {SHORTCUT_KEY_NUMPAD_DIVIDE, WXK_NUMPAD_DIVIDE},
};
static_assert(std::ranges::all_of(STORED_AND_TOOLKIT_CODES, [](auto codes) { return codes.first == codes.second; }),
              "Stored shortcuts hold the toolkit's key codes; another numbering needs a translation.");

Shortcut MakeShortcut(ShortcutType type, int key, const wxKeyboardState& state) {
    std::vector<ShortcutModifier> modifiers;
    if (state.AltDown()) modifiers.push_back(SHORTCUT_MODIFIER_ALT);
    if (state.CmdDown()) modifiers.push_back(SHORTCUT_MODIFIER_CTRL);
    if (state.ShiftDown()) modifiers.push_back(SHORTCUT_MODIFIER_SHIFT);
    Shortcut shortcut(type, key, std::move(modifiers));
    if (TG::gui_report_mode)
        ShowText(fmt::format("{} event caught: Shortcut: {}", type == SHORTCUT_TYPE_MOUSE ? "mouse" : "key",
                             shortcut.ToString()));
    return shortcut;
}

bool MayRepeat(const ApplicationCommand& command) {
    const auto* name = std::get_if<std::string>(&command.GetData());
    return name && std::ranges::count(REPEATING_ACTIONS, *name);
}

// Stored sets have the operators by codes of their own, whichever keys write them: "+" may be Shift and "=", or Shift
// and a digit. Older sets have some other keys by what they write with Shift, such as Shift and "(" for Shift and 9.
std::optional<Shortcut> GetAlias(const wxKeyEvent& event, const Shortcut& shortcut) {
    if (shortcut.GetKey() > WXK_DELETE) return std::nullopt;  // the numeric keypad has others
    auto modifiers = shortcut.GetModifiers();
    const guint32 character = gdk_keyval_to_unicode(event.GetRawKeyCode());
    if (character == '(' || character == ')' || character == '<')
        return Shortcut(SHORTCUT_TYPE_KEYBOARD, static_cast<int>(character), modifiers);
    std::erase(modifiers, SHORTCUT_MODIFIER_SHIFT);
    for (const auto& [written, code] : {std::pair('+', SHORTCUT_KEY_ADD),
                                        {'-', SHORTCUT_KEY_SUBTRACT},
                                        {'*', SHORTCUT_KEY_MULTIPLY},
                                        {'/', SHORTCUT_KEY_DIVIDE}}) {
        if (character == static_cast<guint32>(written)) return Shortcut(SHORTCUT_TYPE_KEYBOARD, code, modifiers);
    }
    return std::nullopt;
}

// As a text box sees it: AltGr, which the toolkit's event reports as Ctrl and Alt, is part of writing.
bool TypesText(const wxKeyEvent& event) {
    const auto* box = dynamic_cast<wxWindow*>(event.GetEventObject());
    const GdkEventPtr key = GetCurrentEvent(GDK_KEY_PRESS);
    const guint32 letter = key ? gdk_keyval_to_unicode(key->key.keyval) : 0;
    return letter >= WXK_SPACE && letter != WXK_DELETE && !(key->key.state & (GDK_CONTROL_MASK | GDK_MOD1_MASK)) &&
           box && IsTextFocused(*box);
}

std::string Describe(wxWindow* window) {
    return fmt::format("a {} in \"{}\"", FromWx(window->GetName()), FromWx(GetTLP(window)->GetLabel()));
}

}  // namespace

std::optional<Shortcut> ConvertKeyEventToShortcut(const wxKeyEvent& event) {
    const int key = event.GetKeyCode();
    if ((key < 32 || key > 127) && !GetSpecialKeyName(key)) return std::nullopt;
    return MakeShortcut(SHORTCUT_TYPE_KEYBOARD, key, event);
}

std::optional<Shortcut> ConvertMouseEventToShortcut(const wxMouseEvent& event) {
    auto make = [&](int button) { return MakeShortcut(SHORTCUT_TYPE_MOUSE, button, event); };
    if (event.LeftDown() || event.LeftDClick()) return make(SHORTCUT_MOUSE_LEFT);
    if (event.MiddleDown() || event.MiddleDClick()) return make(SHORTCUT_MOUSE_MIDDLE);
    if (event.RightDown() || event.RightDClick()) return make(SHORTCUT_MOUSE_RIGHT);
    if (event.GetWheelRotation() > 0) return make(SHORTCUT_MOUSE_SCROLL_UP);
    if (event.GetWheelRotation() < 0) return make(SHORTCUT_MOUSE_SCROLL_DOWN);
    return std::nullopt;
}

std::pair<int, int> ConvertKeyEventToSimpleTuple(const wxKeyEvent& event) {
    if (event.AltDown()) return {wxACCEL_ALT, event.GetKeyCode()};
    if (event.CmdDown()) return {wxACCEL_CTRL, event.GetKeyCode()};
    if (event.ShiftDown()) return {wxACCEL_SHIFT, event.GetKeyCode()};
    return {wxACCEL_NORMAL, event.GetKeyCode()};
}

bool IShouldCatchShortcutEvent(wxWindow* window, const wxEvent* event,
                               const std::function<bool(wxWindow* focused_tlp)>& may_pass_up) {
    if (event && event->GetEventType() == wxEVT_MOUSEWHEEL) return true;
    // A key may reach its window before the focus does, and while none of the controls has it.
    const bool is_key = dynamic_cast<const wxKeyEvent*>(event);
    if (is_key ? GetTLP(dynamic_cast<wxWindow*>(event->GetEventObject())) == GetTLP(window) : TLPHasFocus(window))
        return true;
    return may_pass_up && WindowOrAnyTLPChildHasFocus(window) && may_pass_up(GetFocusTLP());
}

ShortcutsHandler::ShortcutsHandler(wxWindow* window, std::vector<std::string> set_names, ProcessCommand process)
    : window_(window), set_names_(std::move(set_names)), process_(std::move(process)) {
    window->Bind(wxEVT_CHAR_HOOK, &ShortcutsHandler::EventCharHook, this);
}

void ShortcutsHandler::AddShortcuts(const std::string& set_name) {
    if (!std::ranges::count(set_names_, set_name)) set_names_.push_back(set_name);
}

void ShortcutsHandler::RemoveShortcuts(const std::string& set_name) {
    std::erase(set_names_, set_name);
}

void ShortcutsHandler::EventCharHook(wxKeyEvent& event) {
    const auto shortcut = ConvertKeyEventToShortcut(event);
    if (!shortcut || TypesText(event)) return event.Skip();
    const bool catches = IShouldCatchShortcutEvent(window_, &event);
    if (TG::shortcut_report_mode) {
        ShowText(fmt::format("Key shortcut \"{}\" passing through {}. I am {}in a state to catch it.",
                             shortcut->ToString(), Describe(window_), catches ? "" : "not "));
    }
    event.Skip(!catches || !ProcessShortcut(*shortcut, GetAlias(event, *shortcut)));
}

void ShortcutsHandler::EventMouse(wxMouseEvent& event) {
    const auto shortcut = ConvertMouseEventToShortcut(event);
    event.Skip(!shortcut || !ProcessShortcut(*shortcut));
}

bool ShortcutsHandler::ProcessShortcut(const Shortcut& shortcut, const std::optional<Shortcut>& alias) {
    GUIContext& context = GUIContext::Current();
    const auto command = context.shortcuts().GetCommand(set_names_, shortcut, alias);
    if (!command || (IsKeyRepeat() && !MayRepeat(*command))) return false;
    // The command may destroy the window, and this object with it.
    const std::string description = TG::shortcut_report_mode ? Describe(window_) : "";
    const bool processed = ProcessCommand(process_)(*command);
    if (TG::shortcut_report_mode) {
        ShowText(fmt::format("Shortcut \"{}\" matched to command \"{}\" on {}. It was {}processed.",
                             shortcut.ToString(), command->ToString(context.services()), description,
                             processed ? "" : "not "));
    }
    return processed;
}

}  // namespace tarvel::client
