#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>
#include <utility>

#include <wx/panel.h>

// Inputs for sizes in bytes. GUI thread only.

namespace tarvel::client {

class CheckBox;
class SpinCtrl;
template <class T>
class BetterChoice;

// A number and a unit from B to GB.
class BytesControl : public wxPanel {
public:
    explicit BytesControl(wxWindow* parent, int64_t initial_value = 65536);

    int64_t GetValue() const;
    void SetValue(int64_t bytes);                           // shows it in the largest unit that divides it
    std::pair<int64_t, int64_t> GetSeparatedValue() const;  // the number and the unit's size
    void SetSeparatedValue(int64_t number, int64_t unit);

protected:
    void DoSetToolTipText(const wxString& text) override;

private:
    SpinCtrl* number_;
    BetterChoice<int64_t>* unit_;

    // A value with more digits than a spin box holds is shown rounded, and stays exact until the user changes it.
    int64_t shown_value_ = 0;
    int64_t exact_value_ = 0;
};

class NoneableBytesControl : public wxPanel {
public:
    explicit NoneableBytesControl(wxWindow* parent, std::optional<int64_t> initial_value = 65536,
                                  std::string_view none_label = "no limit");

    std::optional<int64_t> GetValue() const;
    void SetValue(std::optional<int64_t> bytes);
    void AlignTo(const wxWindow* other);  // moves the tick box below that of a wider control with the same label

protected:
    void DoSetToolTipText(const wxString& text) override;

private:
    BytesControl* bytes_;
    CheckBox* none_;
};

}  // namespace tarvel::client
