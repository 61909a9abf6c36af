#include "client/core/commands/Shortcut.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr std::pair<int, std::string_view> wxk_code_string_lookup[] = {
    {SHORTCUT_KEY_SPACE, "space"},
    {SHORTCUT_KEY_BACK, "backspace"},
    {SHORTCUT_KEY_TAB, "tab"},
    {SHORTCUT_KEY_RETURN, "return"},
    {SHORTCUT_KEY_NUMPAD_ENTER, "enter"},
    {SHORTCUT_KEY_PAUSE, "pause"},
    {SHORTCUT_KEY_ESCAPE, "escape"},
    {SHORTCUT_KEY_INSERT, "insert"},
    {SHORTCUT_KEY_DELETE, "delete"},
    {SHORTCUT_KEY_UP, "up"},
    {SHORTCUT_KEY_DOWN, "down"},
    {SHORTCUT_KEY_LEFT, "left"},
    {SHORTCUT_KEY_RIGHT, "right"},
    {SHORTCUT_KEY_HOME, "home"},
    {SHORTCUT_KEY_END, "end"},
    {SHORTCUT_KEY_PAGEDOWN, "page down"},
    {SHORTCUT_KEY_PAGEUP, "page up"},
    {SHORTCUT_KEY_ADD, "+"},
    {SHORTCUT_KEY_DIVIDE, "/"},
    {SHORTCUT_KEY_SUBTRACT, "-"},
    {SHORTCUT_KEY_MULTIPLY, "*"},
    {SHORTCUT_KEY_NUMPAD_UP, "numpad up"},
    {SHORTCUT_KEY_NUMPAD_DOWN, "numpad down"},
    {SHORTCUT_KEY_NUMPAD_LEFT, "numpad left"},
    {SHORTCUT_KEY_NUMPAD_RIGHT, "numpad right"},
    {SHORTCUT_KEY_NUMPAD_HOME, "numpad home"},
    {SHORTCUT_KEY_NUMPAD_END, "numpad end"},
    {SHORTCUT_KEY_NUMPAD_PAGEDOWN, "numpad page down"},
    {SHORTCUT_KEY_NUMPAD_PAGEUP, "numpad page up"},
    {SHORTCUT_KEY_NUMPAD_ADD, "numpad +"},
    {SHORTCUT_KEY_NUMPAD_DIVIDE, "numpad /"},
    {SHORTCUT_KEY_NUMPAD_SUBTRACT, "numpad -"},
    {SHORTCUT_KEY_NUMPAD_MULTIPLY, "numpad *"},
    {SHORTCUT_KEY_NUMPAD_DELETE, "numpad delete"},
    {SHORTCUT_KEY_NUMPAD_DECIMAL, "numpad decimal"},
};

std::string GetKeyText(ShortcutType type, int key) {
    if (type == SHORTCUT_TYPE_MOUSE) {
        if (key < SHORTCUT_MOUSE_LEFT || key > SHORTCUT_MOUSE_SCROLL_RIGHT) return "unknown key";
        return std::string(shortcut_mouse_string_lookup[static_cast<ShortcutMouse>(key)]);
    }
    if (auto name = GetSpecialKeyName(key)) return *name;
    if (key >= 32 && key <= 127) return ToLower(std::string(1, static_cast<char>(key)));
    return "unknown key";
}

}  // namespace

bool IsDeleteKey(int key_code) {
    return key_code == SHORTCUT_KEY_DELETE || key_code == SHORTCUT_KEY_NUMPAD_DELETE ||
           (PLATFORM_OSX && key_code == SHORTCUT_KEY_BACK);
}

std::optional<std::string> GetSpecialKeyName(int key_code) {
    if (key_code >= FunctionKey(1) && key_code <= FunctionKey(12)) return fmt::format("f{}", key_code - FunctionKey(0));
    if (key_code >= SHORTCUT_KEY_NUMPAD0 && key_code <= SHORTCUT_KEY_NUMPAD0 + 9)
        return fmt::format("numpad {}", key_code - SHORTCUT_KEY_NUMPAD0);
    for (const auto& [code, name] : wxk_code_string_lookup) {
        if (code == key_code) return std::string(name);
    }
    return std::nullopt;
}

Shortcut::Shortcut(ShortcutType type, int key, std::vector<ShortcutModifier> modifiers)
    : type_(type), key_(key), modifiers_(std::move(modifiers)) {
    std::ranges::sort(modifiers_);
}

std::string Shortcut::ToString() const {
    std::string text;
    if (std::ranges::count(modifiers_, SHORTCUT_MODIFIER_CTRL)) text += "ctrl+";
    if (std::ranges::count(modifiers_, SHORTCUT_MODIFIER_ALT)) text += "alt+";
    if (std::ranges::count(modifiers_, SHORTCUT_MODIFIER_SHIFT)) text += "shift+";
    return text + GetKeyText(type_, key_);
}

JsonValue Shortcut::GetSerialisableInfo() const {
    return ToJsonList(type_, key_, modifiers_);
}

void Shortcut::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, type_, key_, modifiers_);
    std::ranges::sort(modifiers_);
}

}  // namespace tarvel::client
