#pragma once

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/core/options/OptionNames.h"
#include "client/gui/widgets/controls/Buttons.h"

class wxMenu;

namespace tarvel::client {

namespace topic {
inline constexpr Topic<> checkbox_manager_inverted{"checkbox_manager_inverted"};  // a menu has flipped an option
}

// The state behind a check item of a menu. A value; the subclasses only construct it.
class CheckboxManager {
public:
    std::optional<bool> GetCurrentValue() const { return get_value_(); }  // nullopt leaves the item out
    void Invert() const { invert_(); }

protected:
    CheckboxManager(std::function<void()> invert, std::function<std::optional<bool>()> get_value)
        : invert_(std::move(invert)), get_value_(std::move(get_value)) {}

private:
    std::function<void()> invert_;
    std::function<std::optional<bool>()> get_value_;
};

struct CheckboxManagerCalls : CheckboxManager {
    CheckboxManagerCalls(std::function<void()> invert, std::function<std::optional<bool>()> get_value)
        : CheckboxManager(std::move(invert), std::move(get_value)) {}
};

// A field of a window; false once the window is gone.
struct CheckboxManagerBoolean : CheckboxManager {
    CheckboxManagerBoolean(wxWindow* owner, bool& field);
};

struct CheckboxManagerOptions : CheckboxManager {
    explicit CheckboxManagerOptions(BooleanOption option);
};

//     new MenuBitmapButton(this, GlobalBMPs::cog, {
//         MenuItem::Normal("reset", "Forget the counts.", [this] { Reset(); }),
//         MenuItem::Separator(),
//         MenuItem::Check("advanced mode", "Show everything.", CheckboxManagerOptions("advanced_mode")),
//     });
class MenuItem {
public:
    static MenuItem Normal(std::string title, std::string description, std::function<void()> callback);
    static MenuItem Check(std::string title, std::string description, CheckboxManager manager);
    static MenuItem Label(std::string title, std::string description = {});
    static MenuItem Separator();

    void AppendTo(wxMenu* menu) const { append_(menu); }

private:
    explicit MenuItem(std::function<void(wxMenu*)> append) : append_(std::move(append)) {}

    std::function<void(wxMenu*)> append_;
};
using MenuItems = std::vector<MenuItem>;

class MenuButton : public BetterButton {
public:
    MenuButton(wxWindow* parent, std::string_view label, MenuItems items);

    void SetMenuItems(MenuItems items) { items_ = std::move(items); }
    void DoMenu();

private:
    MenuItems items_;
};

class MenuBitmapButton : public BetterBitmapButton {
public:
    MenuBitmapButton(wxWindow* parent, const wxBitmap& bitmap, MenuItems items, std::string_view tooltip = {});

    void SetMenuItems(MenuItems items) { items_ = std::move(items); }
    void DoMenu();

private:
    MenuItems items_;
};

// Offers the phrases of export file name patterns for copying.
class ExportPatternButton : public MenuButton {
public:
    explicit ExportPatternButton(wxWindow* parent);
};

}  // namespace tarvel::client
