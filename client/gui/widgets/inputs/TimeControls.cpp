#include "client/gui/widgets/inputs/TimeControls.h"

#include <algorithm>
#include <climits>

#include <fmt/format.h>

#include "client/gui/widgets/controls/ControlRow.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

wxDEFINE_EVENT(EVT_TIME_DELTA, wxCommandEvent);

namespace {

void QueueTimeDeltaEvent(wxWindow* window) {
    auto* event = new wxCommandEvent(EVT_TIME_DELTA, window->GetId());
    event->SetEventObject(window);
    wxQueueEvent(window->GetEventHandler(), event);
}

void BindTimeDeltaEvent(wxWindow* window, std::function<void()> callback) {
    window->Bind(EVT_TIME_DELTA, [callback = std::move(callback)](wxCommandEvent& event) {
        event.Skip();
        callback();
    });
}

// As wide as the others, so that controls below each other have equal columns.
BetterStaticText* MakeUnitLabel(wxWindow* parent, std::string_view text) {
    auto* label = new BetterStaticText(parent, text);
    label->SetMinSize({std::max(label->GetBestSize().x, label->GetTextExtent("seconds").x), -1});
    return label;
}

}  // namespace

TimeDeltaCtrl::TimeDeltaCtrl(wxWindow* parent, const TimeDeltaOptions& options, TimeDelta value)
    : wxPanel(parent), min_(options.min) {
    LayoutItems row;
    const auto add_unit = [&](const char* label, int64_t seconds, int64_t max) {
        auto* spin = new SpinCtrl(this, 0, max);
        // Not on each typed digit: "1" on the way to "15" may be below the minimum.
        spin->Bind(wxEVT_SPINCTRL, [this](wxSpinEvent&) { UserChangedValue(); });
        units_.push_back({seconds, spin});
        row.emplace_back(spin);
        row.emplace_back(MakeUnitLabel(this, label));
    };
    if (options.days) add_unit("days", 86400, 3653);
    if (options.hours) add_unit("hours", 3600, 23);
    if (options.minutes) add_unit("minutes", 60, 59);
    if (options.seconds) add_unit("seconds", 1, 59);

    if (options.monthly_allowed) {
        monthly_ = new CheckBox(this, options.monthly_label);
        monthly_->OnChange([this] { UserChangedValue(); });
        row.emplace_back(monthly_);
    }
    SetSizer(ControlRow(row));
    SetValue(value);
}

TimeDelta TimeDeltaCtrl::GetValue() const {
    if (monthly_ && monthly_->GetValue()) return std::nullopt;
    return GetSeconds();
}

int64_t TimeDeltaCtrl::GetSeconds() const {
    return std::max(ReadSpins(), min_);
}

void TimeDeltaCtrl::SetValue(TimeDelta value) {
    if (monthly_) monthly_->SetValue(!value);
    SetSpins(value.value_or(ReadSpins()));
    EnableSpins();
}

void TimeDeltaCtrl::DoSetToolTipText(const wxString& text) {
    wxPanel::DoSetToolTipText(text);
    for (wxWindow* child : GetChildren()) child->SetToolTip(text);
}

int64_t TimeDeltaCtrl::ReadSpins() const {
    int64_t seconds = 0;
    for (const Unit& unit : units_) seconds += unit.seconds * unit.spin->GetValue();
    return seconds;
}

void TimeDeltaCtrl::SetSpins(int64_t seconds) {
    seconds = std::max(seconds, min_);
    for (const Unit& unit : units_) {
        const int count = static_cast<int>(std::min<int64_t>(seconds / unit.seconds, INT_MAX));
        if (count > unit.spin->GetMax()) unit.spin->SetRange(0, count);  // a stored value must survive the editor
        unit.spin->SetValue(count);
        seconds %= unit.seconds;
    }
}

void TimeDeltaCtrl::EnableSpins() {
    for (const Unit& unit : units_) unit.spin->Enable(!monthly_ || !monthly_->GetValue());
}

void TimeDeltaCtrl::UserChangedValue() {
    if (ReadSpins() < min_) SetSpins(min_);
    EnableSpins();
    QueueTimeDeltaEvent(this);
}

TimeDeltaButton::TimeDeltaButton(wxWindow* parent, const TimeDeltaOptions& options)
    : TimeDeltaButton(parent, options, options.min) {}

TimeDeltaButton::TimeDeltaButton(wxWindow* parent, TimeDeltaOptions options, TimeDelta value)
    : BetterButton(parent, "initialising", [this] { Edit(); }), options_(std::move(options)) {
    SetValue(value);
}

void TimeDeltaButton::SetValue(TimeDelta value) {
    value_ = value;
    SetText(value ? TimeDeltaToPrettyTimeDelta(static_cast<double>(*value)) : "monthly");
    if (GetContainingSizer()) GetParent()->Layout();
}

void TimeDeltaButton::OnChange(std::function<void()> callback) {
    BindTimeDeltaEvent(this, std::move(callback));
}

void TimeDeltaButton::Edit() {
    DialogEdit dialog(this, "edit time delta");
    auto* panel = new EditSingleCtrlPanel<TimeDelta>(&dialog);
    panel->SetControl(new TimeDeltaCtrl(panel, options_, value_));
    panel->OKOnEnterInNumbers();
    if (const std::optional<TimeDelta> edited = dialog.Edit(panel)) {
        SetValue(*edited);
        QueueTimeDeltaEvent(this);
    }
}

VelocityCtrl::VelocityCtrl(wxWindow* parent, const VelocityOptions& options) : wxPanel(parent) {
    count_ = new SpinCtrl(this, options.min_count, options.max_count);
    auto* label = MakeUnitLabel(
        this, options.unit.empty() ? options.per_phrase : fmt::format("{} {}", options.unit, options.per_phrase));
    period_ = new TimeDeltaCtrl(this, options.period);
    SetSizer(ControlRow({count_, label, period_}));
}

VelocityCtrl::Velocity VelocityCtrl::GetValue() const {
    return {count_->GetValue(), period_->GetSeconds()};
}

void VelocityCtrl::SetValue(Velocity velocity) {
    count_->SetValue(static_cast<int>(velocity.first));
    period_->SetValue(velocity.second);
}

void VelocityCtrl::DoSetToolTipText(const wxString& text) {
    wxPanel::DoSetToolTipText(text);
    for (wxWindow* child : GetChildren()) child->SetToolTip(text);
}

}  // namespace tarvel::client
