#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <wx/panel.h>

// Inputs with a tick box for "no value". OnChange adds a callback for changes made by the user.

namespace tarvel::client {

class CheckBox;
class SpinCtrl;
class TextCtrl;

struct NoneableSpinOptions {
    std::string message = {};
    std::string none_phrase = "no limit";
    int64_t min = 0;  // of the number that is shown
    int64_t max = 1000000;
    std::string unit = {};
    int64_t multiplier = 1;  // the value is the number that is shown times this
    int num_dimensions = 1;  // or 2
};

//     new NoneableSpinCtrl(this, {.message = "max size", .min = 1, .unit = "MB", .multiplier = 1 << 20}, max_size);
class NoneableSpinCtrl : public wxPanel {
public:
    using Pair = std::pair<int64_t, int64_t>;

    explicit NoneableSpinCtrl(wxWindow* parent, const NoneableSpinOptions& options = {});  // not ticked
    NoneableSpinCtrl(wxWindow* parent, const NoneableSpinOptions& options, std::optional<int64_t> value);

    std::optional<int64_t> GetValue() const;
    void SetValue(std::optional<int64_t> value);
    std::optional<Pair> GetPair() const;  // for two dimensions
    void SetPair(std::optional<Pair> value);

    void OnChange(std::function<void()> callback);

protected:
    void DoSetToolTipText(const wxString& text) override;

private:
    void EnableSpins();

    const int64_t multiplier_;
    std::vector<SpinCtrl*> spins_;
    CheckBox* none_;
};

class NoneableTextCtrl : public wxPanel {
public:
    explicit NoneableTextCtrl(wxWindow* parent, std::string_view message = {}, std::string_view none_phrase = "none",
                              const std::optional<std::string>& value = std::string());

    std::optional<std::string> GetValue() const;
    void SetValue(const std::optional<std::string>& value);

protected:
    void DoSetToolTipText(const wxString& text) override;

private:
    TextCtrl* text_;
    CheckBox* none_;
};

}  // namespace tarvel::client
