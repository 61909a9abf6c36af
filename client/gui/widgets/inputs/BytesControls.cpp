#include "client/gui/widgets/inputs/BytesControls.h"

#include <algorithm>
#include <climits>

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/controls/ControlRow.h"
#include "client/gui/widgets/controls/Inputs.h"

namespace tarvel::client {

namespace {

constexpr int64_t KB = 1024;
constexpr int64_t MB = KB * KB;
constexpr int64_t GB = MB * KB;
constexpr int USUAL_MAX_NUMBER = 1048576;

}  // namespace

BytesControl::BytesControl(wxWindow* parent, int64_t initial_value) : wxPanel(parent) {
    number_ = new SpinCtrl(this, 0, USUAL_MAX_NUMBER);
    unit_ = new BetterChoice<int64_t>(this, {{"B", 1}, {"KB", KB}, {"MB", MB}, {"GB", GB}});
    SetSizer(ControlRow({number_, unit_}));
    SetValue(initial_value);
}

int64_t BytesControl::GetValue() const {
    const auto [number, unit] = GetSeparatedValue();
    return number * unit == shown_value_ ? exact_value_ : number * unit;
}

void BytesControl::SetValue(int64_t bytes) {
    int64_t number = bytes;
    int64_t unit = 1;
    for (; unit < GB && (number % KB == 0 || number > INT_MAX); unit *= KB) number /= KB;
    SetSeparatedValue(number, unit);
    exact_value_ = bytes;
}

std::pair<int64_t, int64_t> BytesControl::GetSeparatedValue() const {
    return {number_->GetValue(), unit_->GetValue()};
}

void BytesControl::SetSeparatedValue(int64_t number, int64_t unit) {
    const int shown = static_cast<int>(std::clamp<int64_t>(number, 0, INT_MAX));
    number_->SetRange(0, std::max(shown, USUAL_MAX_NUMBER));
    number_->SetValue(shown);
    unit_->SetValue(unit);
    shown_value_ = exact_value_ = shown * unit_->GetValue();
}

void BytesControl::DoSetToolTipText(const wxString& text) {
    wxPanel::DoSetToolTipText(text);
    for (wxWindow* child : GetChildren()) child->SetToolTip(text);
}

NoneableBytesControl::NoneableBytesControl(wxWindow* parent, std::optional<int64_t> initial_value,
                                           std::string_view none_label)
    : wxPanel(parent) {
    bytes_ = new BytesControl(this);
    none_ = new CheckBox(this, none_label);
    none_->OnChange([this] { bytes_->Enable(!none_->GetValue()); });
    SetSizer(ControlRow({bytes_, none_}));
    SetValue(initial_value);
}

std::optional<int64_t> NoneableBytesControl::GetValue() const {
    if (none_->GetValue()) return std::nullopt;
    return bytes_->GetValue();
}

void NoneableBytesControl::SetValue(std::optional<int64_t> bytes) {
    if (bytes) bytes_->SetValue(*bytes);
    none_->SetValue(!bytes);
    bytes_->Enable(bytes.has_value());
}

void NoneableBytesControl::AlignTo(const wxWindow* other) {
    bytes_->SetMinSize({bytes_->GetBestSize().x + std::max(0, other->GetBestSize().x - GetBestSize().x), -1});
    InvalidateBestSize();
}

void NoneableBytesControl::DoSetToolTipText(const wxString& text) {
    wxPanel::DoSetToolTipText(text);
    for (wxWindow* child : GetChildren()) child->SetToolTip(text);
}

}  // namespace tarvel::client
