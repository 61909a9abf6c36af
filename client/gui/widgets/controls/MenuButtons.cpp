#include "client/gui/widgets/controls/MenuButtons.h"

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Menus.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

void ShowMenu(wxWindow* button, const MenuItems& items) {
    wxMenu* menu = CreateMenu();
    for (const MenuItem& item : items) item.AppendTo(menu);
    ShowPopupMenu(button, menu);
}

MenuItem CopyPattern(std::string_view meaning, const std::string& phrase) {
    return MenuItem::Normal(fmt::format("{} - {}", meaning, phrase),
                            fmt::format("copy \"{}\" to the clipboard", phrase), [phrase] { ToClipboard(phrase); });
}

}  // namespace

CheckboxManagerBoolean::CheckboxManagerBoolean(wxWindow* owner, bool& field)
    : CheckboxManager(
          [token = GetWindowToken(owner), &field] {
              if (!token.expired()) field = !field;
          },
          [token = GetWindowToken(owner), &field] { return !token.expired() && field; }) {}

CheckboxManagerOptions::CheckboxManagerOptions(BooleanOption option)
    : CheckboxManager(
          [option] {
              GUIContext::Current().options().InvertBoolean(option);
              GUIContext::Current().SaveClientOptions();
              GUIContext::Current().publisher().pub(topic::checkbox_manager_inverted);
          },
          [option] { return GUIContext::Current().options().GetBoolean(option); }) {}

MenuItem MenuItem::Normal(std::string title, std::string description, std::function<void()> callback) {
    return MenuItem([title = std::move(title), description = std::move(description), callback = std::move(callback)](
                        wxMenu* menu) { AppendMenuItem(menu, title, description, callback); });
}

MenuItem MenuItem::Check(std::string title, std::string description, CheckboxManager manager) {
    return MenuItem(
        [title = std::move(title), description = std::move(description), manager = std::move(manager)](wxMenu* menu) {
            if (auto value = manager.GetCurrentValue())
                AppendMenuCheckItem(menu, title, description, *value, [manager] { manager.Invert(); });
        });
}

MenuItem MenuItem::Label(std::string title, std::string description) {
    return MenuItem([title = std::move(title), description = std::move(description)](wxMenu* menu) {
        AppendMenuLabel(menu, title, description)->Enable(false);
    });
}

MenuItem MenuItem::Separator() {
    return MenuItem(&AppendSeparator);
}

MenuButton::MenuButton(wxWindow* parent, std::string_view label, MenuItems items)
    : BetterButton(parent, label, [this] { DoMenu(); }), items_(std::move(items)) {}

void MenuButton::DoMenu() {
    ShowMenu(this, items_);
}

MenuBitmapButton::MenuBitmapButton(wxWindow* parent, const wxBitmap& bitmap, MenuItems items, std::string_view tooltip)
    : BetterBitmapButton(parent, bitmap, [this] { DoMenu(); }, tooltip), items_(std::move(items)) {}

void MenuBitmapButton::DoMenu() {
    ShowMenu(this, items_);
}

ExportPatternButton::ExportPatternButton(wxWindow* parent)
    : MenuButton(parent, "pattern shortcuts",
                 {
                     MenuItem::Label("click on a phrase to copy to clipboard"),
                     MenuItem::Separator(),
                     CopyPattern("the file's hash", "{hash}"),
                     CopyPattern("all the file's tags", "{tags}"),
                     CopyPattern("all the file's non-namespaced tags", "{nn tags}"),
                     MenuItem::Separator(),
                     CopyPattern("all instances of a particular namespace", "[…]"),
                     MenuItem::Separator(),
                     CopyPattern("a particular tag, if the file has it", "(…)"),
                 }) {}

}  // namespace tarvel::client
