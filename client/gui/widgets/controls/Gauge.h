#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

#include <wx/gauge.h>
#include <wx/panel.h>
#include <wx/timer.h>

namespace tarvel::client {

class BetterStaticText;

// A progress bar for any range and any value. It pulses while either is unknown.
class Gauge : public wxGauge {
public:
    using Number = std::optional<int64_t>;

    explicit Gauge(wxWindow* parent);

    void SetProgress(Number value, Number range);

    void SetRange(Number range);  // a number ends the pulsing
    void SetValue(Number value);  // only remembered while pulsing
    void SetRange(int range) override { SetRange(Number(range)); }
    void SetValue(int value) override { SetValue(Number(value)); }
    void SetRange(int64_t range) { SetRange(Number(range)); }
    void SetValue(int64_t value) { SetValue(Number(value)); }

    std::pair<Number, Number> GetValueRange() const { return {value_, range_}; }  // as they were given
    bool IsPulsing() const { return pulse_timer_.IsRunning(); }
    void StopPulsing();

private:
    void StartPulsing();

    Number value_;
    Number range_;
    wxTimer pulse_timer_{this};
};

// A line of text above a gauge.
class TextAndGauge : public wxPanel {
public:
    explicit TextAndGauge(wxWindow* parent);

    void SetValue(std::string_view text, Gauge::Number value, Gauge::Number range);

private:
    BetterStaticText* text_;
    Gauge* gauge_;
};

}  // namespace tarvel::client
