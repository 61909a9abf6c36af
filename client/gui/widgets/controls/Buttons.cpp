#include "client/gui/widgets/controls/Buttons.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/commands/ShortcutsManager.h"
#include "client/gui/widgets/toolkit/Colours.h"
#include "client/gui/widgets/toolkit/SharedStyles.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Geometry.h"
#include "client/gui/widgets/windows/ShortcutNames.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

// Sizes must not be among what themes change gradually, because a button is measured at once.
constexpr char EXACT_FIT[] =
    ".exact-fit { padding: 0; transition-property: color, background-color, background-image, border-color, "
    "box-shadow; }";

void BindClick(wxButton* button, ButtonCallback callback) {
    button->Bind(wxEVT_BUTTON, [button, callback = std::move(callback)](wxCommandEvent&) {
        if (callback) RunUnlessVetoed(button, ButtonCallback(callback));  // a copy, as it may destroy the button
    });
}

// The sets whose keys work where the button is.
std::vector<std::string> GetActiveShortcutNames(const wxWindow* window) {
    for (; window && !window->IsTopLevel(); window = window->GetParent()) {
        if (const auto* owner = dynamic_cast<const HasShortcutNames*>(window)) return owner->GetShortcutNames();
    }
    return {};
}

// Leaves out the shortcuts that run another command of the active sets.
std::string DescribeShortcuts(std::string_view text, std::string_view command, const ShortcutsManager& shortcuts,
                              const std::vector<std::string>& active_names) {
    std::string tooltip = fmt::format("{}\n\n----------", text);
    const ApplicationCommand own{std::string(command)};
    bool has_shortcuts = false;
    for (const auto& [name, keys] : shortcuts.GetNamesToShortcuts(command)) {
        std::vector<std::string> texts;
        for (const Shortcut& key : keys) {
            if (shortcuts.GetCommand(active_names, key).value_or(own) == own) texts.push_back(key.ToString());
        }
        if (texts.empty()) continue;
        std::ranges::sort(texts);
        tooltip += fmt::format("\n\n{}\n({}->{})", JoinTexts(texts, ", "), name, command);
        has_shortcuts = true;
    }
    if (!has_shortcuts) tooltip += fmt::format("\n\nno shortcuts set\n({})", command);
    return tooltip;
}

}  // namespace

std::string GetToolTipWithShortcuts(std::string_view text, std::string_view command,
                                    const ShortcutsManager& shortcuts) {
    return DescribeShortcuts(text, command, shortcuts, {});
}

void ShortcutAwareToolTipMixin::SetToolTipWithShortcuts(std::string text, std::string simple_command) {
    if (!command_) {
        GUIContext::Current().publisher().sub(topic::notify_new_shortcuts_gui, GetWindowToken(window_),
                                              [this] { NotifyNewShortcuts(); });
    }
    text_ = std::move(text);
    command_ = std::move(simple_command);
    NotifyNewShortcuts();
}

void ShortcutAwareToolTipMixin::NotifyNewShortcuts() {
    SetToolTipText(window_, DescribeShortcuts(text_, *command_, GUIContext::Current().shortcuts(),
                                              GetActiveShortcutNames(window_)));
}

BetterButton::BetterButton(wxWindow* parent, std::string_view label, ButtonCallback callback)
    : wxButton(parent, wxID_ANY, ToWxLabel(label)), ShortcutAwareToolTipMixin(this) {
    AddSharedStyle(this, "exact-fit", EXACT_FIT);
    ToggleWindowStyle(wxBU_EXACTFIT);  // read by DoGetBestSize
    InvalidateBestSize();
    BindClick(this, std::move(callback));
}

void BetterButton::SetText(std::string_view label) {
    const wxString escaped = ToWxLabel(label);
    if (escaped == GetLabel()) return;
    SetLabel(escaped);
    InvalidateBestSize();
    if (GetContainingSizer() && GetEffectiveMinSize().x > GetSize().x) PostSizeChangedEvent(this);
}

void BetterButton::SetLabelText(const wxString& label) {
    SetText(FromWx(label));
}

wxSize BetterButton::DoGetBestSize() const {
    return wxButton::DoGetBestSize() + wxSize(2 * GetCharWidth(), 4);  // an exact fit has no room around its label
}

BetterBitmapButton::BetterBitmapButton(wxWindow* parent, const wxBitmap& bitmap, ButtonCallback callback,
                                       std::string_view tooltip)
    : wxBitmapButton(parent, wxID_ANY, bitmap), ShortcutAwareToolTipMixin(this) {
    if (!tooltip.empty()) SetToolTipText(this, tooltip);
    BindClick(this, std::move(callback));
}

OnOffButton::OnOffButton(wxWindow* parent, std::function<void(bool on)> on_change, std::string on_label,
                         std::optional<std::string> off_label, bool start_on)
    : BetterButton(parent, on_label, [this] { Flip(); }),
      on_change_(std::move(on_change)),
      on_label_(std::move(on_label)),
      off_label_(off_label.value_or(on_label_)) {
    SetOn(start_on);
}

OnOffButton::OnOffButton(wxWindow* parent, Bytes page_key, const Topic<Bytes, bool>& topic, std::string on_label,
                         std::optional<std::string> off_label, bool start_on)
    : OnOffButton(
          parent,
          [page_key = std::move(page_key), &topic](bool on) {
              GUIContext::Current().publisher().pub(topic, page_key, on);
          },
          std::move(on_label), std::move(off_label), start_on) {}

void OnOffButton::SetOn(bool on) {
    on_ = on;
    SetText(on ? on_label_ : off_label_);
    SetTextColour(this, on ? COLOUR_GREEN : COLOUR_RED);
}

void OnOffButton::Flip() {
    SetOn(!on_);
    if (on_change_) on_change_(on_);
}

}  // namespace tarvel::client
