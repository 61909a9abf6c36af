#include "client/gui/widgets/controls/Gauge.h"

#include <algorithm>

#include "client/gui/widgets/controls/BetterStaticText.h"
#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

namespace {

constexpr int MAX_STEPS = 1000;
constexpr int PULSE_MILLISECONDS = 200;

}  // namespace

Gauge::Gauge(wxWindow* parent) : wxGauge(parent, wxID_ANY, 1), range_(1) {
    Bind(wxEVT_TIMER, [this](wxTimerEvent&) {
        if (IsShownOnScreen()) Pulse();
    });
}

void Gauge::SetProgress(Number value, Number range) {
    if (!value && range) {
        range_ = range;  // SetRange would end the pulsing for a moment
    } else {
        SetRange(range);
    }
    SetValue(value);
}

void Gauge::SetRange(Number range) {
    range_ = range;
    if (!range) return StartPulsing();
    StopPulsing();
    const int steps = static_cast<int>(std::clamp<int64_t>(*range, 1, MAX_STEPS));
    if (steps != GetRange()) wxGauge::SetRange(steps);
}

void Gauge::SetValue(Number value) {
    value_ = value;
    if (IsPulsing()) return;
    if (!value) return StartPulsing();
    double steps = static_cast<double>(*value);
    if (range_ > MAX_STEPS) steps = MAX_STEPS * steps / static_cast<double>(*range_);
    const int shown = static_cast<int>(std::clamp<double>(steps, 0, GetRange()));
    if (shown != GetValue()) wxGauge::SetValue(shown);
}

void Gauge::StartPulsing() {
    if (IsPulsing()) return;
    Pulse();
    pulse_timer_.Start(PULSE_MILLISECONDS);
}

void Gauge::StopPulsing() {
    if (!IsPulsing()) return;
    pulse_timer_.Stop();
    wxGauge::SetValue(0);  // makes the native bar determinate again
}

TextAndGauge::TextAndGauge(wxWindow* parent)
    : wxPanel(parent), text_(new BetterStaticText(this, {}, wxST_ELLIPSIZE_END)), gauge_(new Gauge(this)) {
    SetSizer(Column({{text_, wxSizerFlags().Expand()}, {gauge_, wxSizerFlags().Expand().Border(wxTOP, 4)}}));
    m_container.DisableSelfFocus();  // Tab passes by
}

void TextAndGauge::SetValue(std::string_view text, Gauge::Number value, Gauge::Number range) {
    text_->SetText(text);
    gauge_->SetProgress(value, range);
}

}  // namespace tarvel::client
