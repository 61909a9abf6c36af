#pragma once

#include <concepts>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include <wx/bmpbuttn.h>
#include <wx/button.h>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"

// Buttons that run a callback. The text of a VetoException that leaves the callback is shown in a message box; other
// errors become popups.

namespace tarvel::client {

class ShortcutsManager;

using ButtonCallback = std::function<void()>;

// The text, and below it the shortcuts that run the simple command.
std::string GetToolTipWithShortcuts(std::string_view text, std::string_view command, const ShortcutsManager& shortcuts);

class ShortcutAwareToolTipMixin {
public:
    // The tooltip follows later changes of the shortcuts.
    void SetToolTipWithShortcuts(std::string text, std::string simple_command);

protected:
    explicit ShortcutAwareToolTipMixin(wxWindow* window) : window_(window) {}

private:
    void NotifyNewShortcuts();

    wxWindow* const window_;
    std::string text_;
    std::optional<std::string> command_;
};

class BetterButton : public wxButton, public ShortcutAwareToolTipMixin {
public:
    BetterButton(wxWindow* parent, std::string_view label, ButtonCallback callback);

    void SetText(std::string_view label);
    // Other names of SetText.
    void SetLabelText(const wxString& label) override;
    void SetLabelText(const std::convertible_to<std::string_view> auto& label) { SetText(label); }

protected:
    wxSize DoGetBestSize() const override;
};

class BetterBitmapButton : public wxBitmapButton, public ShortcutAwareToolTipMixin {
public:
    BetterBitmapButton(wxWindow* parent, const wxBitmap& bitmap, ButtonCallback callback,
                       std::string_view tooltip = {});
};

// Green while it is on, red while it is off. A click flips it.
class OnOffButton : public BetterButton {
public:
    OnOffButton(wxWindow* parent, std::function<void(bool on)> on_change, std::string on_label,
                std::optional<std::string> off_label = std::nullopt, bool start_on = true);
    // Publishes the page key and the new state.
    OnOffButton(wxWindow* parent, Bytes page_key, const Topic<Bytes, bool>& topic, std::string on_label,
                std::optional<std::string> off_label = std::nullopt, bool start_on = true);

    bool IsOn() const { return on_; }
    void SetOn(bool on);  // tells nobody
    void Flip();          // like a click

private:
    const std::function<void(bool)> on_change_;
    const std::string on_label_;
    const std::string off_label_;
    bool on_;
};

}  // namespace tarvel::client
