#include "client/gui/widgets/controls/NoneableControls.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/gui/widgets/controls/BetterStaticText.h"
#include "client/gui/widgets/controls/ControlRow.h"
#include "client/gui/widgets/controls/Inputs.h"
#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

namespace {

LayoutItems StartRow(wxWindow* panel, std::string_view message) {
    if (message.empty()) return {};
    return {new BetterStaticText(panel, fmt::format("{}: ", message))};
}

}  // namespace

NoneableSpinCtrl::NoneableSpinCtrl(wxWindow* parent, const NoneableSpinOptions& options)
    : wxPanel(parent), multiplier_(std::max<int64_t>(1, options.multiplier)) {
    LayoutItems row = StartRow(this, options.message);
    for (int i = 0; i < (options.num_dimensions == 2 ? 2 : 1); ++i) {
        if (i > 0) row.emplace_back(new BetterStaticText(this, "x"));
        spins_.push_back(new SpinCtrl(this, options.min, options.max));
        row.emplace_back(spins_.back());
    }
    if (!options.unit.empty()) row.emplace_back(new BetterStaticText(this, options.unit));
    none_ = new CheckBox(this, options.none_phrase);
    none_->OnChange([this] { EnableSpins(); });
    row.emplace_back(none_);
    SetSizer(ControlRow(row));
}

NoneableSpinCtrl::NoneableSpinCtrl(wxWindow* parent, const NoneableSpinOptions& options, std::optional<int64_t> value)
    : NoneableSpinCtrl(parent, options) {
    SetValue(value);
}

std::optional<int64_t> NoneableSpinCtrl::GetValue() const {
    auto pair = GetPair();
    return pair ? std::optional(pair->first) : std::nullopt;
}

void NoneableSpinCtrl::SetValue(std::optional<int64_t> value) {
    SetPair(value ? std::optional(Pair(*value, *value)) : std::nullopt);
}

std::optional<NoneableSpinCtrl::Pair> NoneableSpinCtrl::GetPair() const {
    if (none_->GetValue()) return std::nullopt;
    return Pair(spins_.front()->GetValue() * multiplier_, spins_.back()->GetValue() * multiplier_);
}

void NoneableSpinCtrl::SetPair(std::optional<Pair> value) {
    auto show = [this](SpinCtrl* spin, int64_t number) {
        spin->SetValue(static_cast<int>(std::clamp<int64_t>(number / multiplier_, spin->GetMin(), spin->GetMax())));
    };
    if (value) {
        show(spins_.back(), value->second);
        show(spins_.front(), value->first);
    }
    none_->SetValue(!value);
    EnableSpins();
}

void NoneableSpinCtrl::OnChange(std::function<void()> callback) {
    for (SpinCtrl* spin : spins_) spin->OnChange(callback);
    none_->OnChange(std::move(callback));
}

void NoneableSpinCtrl::EnableSpins() {
    for (SpinCtrl* spin : spins_) spin->Enable(!none_->GetValue());
}

void NoneableSpinCtrl::DoSetToolTipText(const wxString& text) {
    wxPanel::DoSetToolTipText(text);
    for (wxWindow* child : GetChildren()) child->SetToolTip(text);
}

NoneableTextCtrl::NoneableTextCtrl(wxWindow* parent, std::string_view message, std::string_view none_phrase,
                                   const std::optional<std::string>& value)
    : wxPanel(parent) {
    LayoutItems row = StartRow(this, message);
    text_ = new TextCtrl(this);
    none_ = new CheckBox(this, none_phrase);
    none_->OnChange([this] { text_->Enable(!none_->GetValue()); });
    row.emplace_back(text_, wxSizerFlags(1).CenterVertical());
    row.emplace_back(none_);
    SetSizer(ControlRow(row));
    SetValue(value);
}

std::optional<std::string> NoneableTextCtrl::GetValue() const {
    if (none_->GetValue()) return std::nullopt;
    return text_->GetText();
}

void NoneableTextCtrl::SetValue(const std::optional<std::string>& value) {
    if (value) text_->SetText(*value);
    none_->SetValue(!value);
    text_->Enable(value.has_value());
}

void NoneableTextCtrl::DoSetToolTipText(const wxString& text) {
    wxPanel::DoSetToolTipText(text);
    for (wxWindow* child : GetChildren()) child->SetToolTip(text);
}

}  // namespace tarvel::client
