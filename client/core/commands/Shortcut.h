#pragma once

#include <array>
#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/core/commands/ShortcutActions.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// The stored codes of keys that have no character; the others have their ASCII code, letters in upper case. They equal
// the toolkit's WXK_ codes, which ShortcutsHandler.cpp asserts.
enum ShortcutKey : int {
    SHORTCUT_KEY_BACK = 8,
    SHORTCUT_KEY_TAB = 9,
    SHORTCUT_KEY_RETURN = 13,
    SHORTCUT_KEY_ESCAPE = 27,
    SHORTCUT_KEY_SPACE = 32,
    SHORTCUT_KEY_DELETE = 127,
    SHORTCUT_KEY_PAUSE = 310,
    SHORTCUT_KEY_END = 312,
    SHORTCUT_KEY_HOME = 313,
    SHORTCUT_KEY_LEFT = 314,
    SHORTCUT_KEY_UP = 315,
    SHORTCUT_KEY_RIGHT = 316,
    SHORTCUT_KEY_DOWN = 317,
    SHORTCUT_KEY_INSERT = 322,
    SHORTCUT_KEY_NUMPAD0 = 324,  // to 9
    SHORTCUT_KEY_MULTIPLY = 334,
    SHORTCUT_KEY_ADD = 335,
    SHORTCUT_KEY_SUBTRACT = 337,
    SHORTCUT_KEY_DIVIDE = 339,
    SHORTCUT_KEY_F1 = 340,  // to F12
    SHORTCUT_KEY_PAGEUP = 366,
    SHORTCUT_KEY_PAGEDOWN = 367,
    SHORTCUT_KEY_NUMPAD_ENTER = 370,
    SHORTCUT_KEY_NUMPAD_HOME = 375,
    SHORTCUT_KEY_NUMPAD_LEFT = 376,
    SHORTCUT_KEY_NUMPAD_UP = 377,
    SHORTCUT_KEY_NUMPAD_RIGHT = 378,
    SHORTCUT_KEY_NUMPAD_DOWN = 379,
    SHORTCUT_KEY_NUMPAD_PAGEUP = 380,
    SHORTCUT_KEY_NUMPAD_PAGEDOWN = 381,
    SHORTCUT_KEY_NUMPAD_END = 382,
    SHORTCUT_KEY_NUMPAD_DELETE = 385,
    SHORTCUT_KEY_NUMPAD_MULTIPLY = 387,
    SHORTCUT_KEY_NUMPAD_ADD = 388,
    SHORTCUT_KEY_NUMPAD_SUBTRACT = 390,
    SHORTCUT_KEY_NUMPAD_DECIMAL = 391,
    SHORTCUT_KEY_NUMPAD_DIVIDE = 392,
};

constexpr int FunctionKey(int number) {
    return SHORTCUT_KEY_F1 + number - 1;
}

// Whether the key is one of the DELETE_KEYS: delete, numpad delete, and backspace on macOS.
bool IsDeleteKey(int key_code);

// "page down", "f5", …; nullopt for keys that are shown as their character, and for unknown ones.
std::optional<std::string> GetSpecialKeyName(int key_code);

// A key or a mouse button with its modifiers. A value: compared and ordered by all three.
class Shortcut : public Serialisable<Shortcut, SERIALISABLE_TYPE_SHORTCUT, 1> {
public:
    Shortcut() = default;  // F7
    Shortcut(ShortcutType type, int key, std::vector<ShortcutModifier> modifiers = {});

    ShortcutType GetShortcutType() const { return type_; }
    int GetKey() const { return key_; }                                               // a key code, or SHORTCUT_MOUSE_…
    const std::vector<ShortcutModifier>& GetModifiers() const { return modifiers_; }  // sorted

    std::string ToString() const;  // "ctrl+shift+r"

    friend bool operator==(const Shortcut& a, const Shortcut& b) { return a.Tie() == b.Tie(); }
    friend auto operator<=>(const Shortcut& a, const Shortcut& b) { return a.Tie() <=> b.Tie(); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::tuple<ShortcutType, int, const std::vector<ShortcutModifier>&> Tie() const {
        return {type_, key_, modifiers_};
    }

    ShortcutType type_ = SHORTCUT_TYPE_KEYBOARD;
    int key_ = FunctionKey(7);
    std::vector<ShortcutModifier> modifiers_;
};

}  // namespace tarvel::client
