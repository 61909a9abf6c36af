#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include <wx/checkbox.h>
#include <wx/panel.h>
#include <wx/spinctrl.h>
#include <wx/textctrl.h>

#include "client/gui/widgets/windows/DesktopDialogs.h"

// The stock input controls, made with their value and taking UTF-8. OnChange adds a callback for changes made by the
// user; SetText and SetValue of the spin controls and the tick box do not call it.

namespace tarvel::client {

class TextCtrl : public wxTextCtrl {
public:
    explicit TextCtrl(wxWindow* parent, std::string_view text = {}, long style = 0);

    std::string GetText() const;
    void SetText(std::string_view text);

    void OnChange(std::function<void()> callback);
    void OnEnter(std::function<void()> callback);  // single-line boxes only
};

// Ctrl+A selects all. Its minimum size is in characters; pass wxTE_READONLY for output.
class SaneMultilineTextCtrl : public TextCtrl {
public:
    explicit SaneMultilineTextCtrl(wxWindow* parent, std::string_view text = {}, long style = 0,
                                   wxSize min_columns_and_rows = {40, 5});
};

class CheckBox : public wxCheckBox {
public:
    explicit CheckBox(wxWindow* parent, std::string_view label = {}, bool value = false);
    CheckBox(wxWindow* parent, std::same_as<bool> auto value) : CheckBox(parent, "", value) {}

    void OnChange(std::function<void()> callback);
};

// The range is limited to that of int. A higher initial value extends it: that may be a stored one, which must survive
// when something else is edited.
class SpinCtrl : public wxSpinCtrl {
public:
    SpinCtrl(wxWindow* parent, int64_t min, int64_t max, int64_t value = 0);

    void OnChange(std::function<void()> callback);
};

class SpinCtrlDouble : public wxSpinCtrlDouble {
public:
    SpinCtrlDouble(wxWindow* parent, double min, double max, double value = 0, double step = 0.1, int digits = 2);
};

// A text box for a path, with a "browse" button.
class PathCtrl : public wxPanel {
public:
    PathCtrl(wxWindow* parent, PathRequest::Kind kind, const std::filesystem::path& path = {},
             std::string wildcard = {});

    std::filesystem::path GetValue() const;  // empty when the box is
    void SetValue(const std::filesystem::path& path);

    void OnChange(std::function<void()> callback) { text_->OnChange(std::move(callback)); }

private:
    TextCtrl* text_;
    // The text box cannot hold every path: some are not valid UTF-8.
    std::filesystem::path path_;
    std::string text_of_path_;
};

}  // namespace tarvel::client
