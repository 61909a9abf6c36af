#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <wx/panel.h>

#include "client/gui/widgets/controls/Buttons.h"

// Inputs for durations:
//
//     period_ = new TimeDeltaButton(this, {.min = 180, .days = true, .hours = true, .minutes = true}, period);
//
// OnChange adds a callback for changes made by the user, which queue EVT_TIME_DELTA. GUI thread only.

namespace tarvel::client {

class CheckBox;
class SpinCtrl;

wxDECLARE_EVENT(EVT_TIME_DELTA, wxCommandEvent);

using TimeDelta = std::optional<int64_t>;  // seconds; nullopt means "monthly"

struct TimeDeltaOptions {
    int64_t min = 1;
    // The units that are shown.
    bool days = false;
    bool hours = false;
    bool minutes = false;
    bool seconds = false;
    bool monthly_allowed = false;
    std::string monthly_label = "monthly";
};

// A spin box for each unit.
class TimeDeltaCtrl : public wxPanel {
public:
    TimeDeltaCtrl(wxWindow* parent, const TimeDeltaOptions& options, TimeDelta value = 0);

    TimeDelta GetValue() const;
    int64_t GetSeconds() const;      // what the spin boxes say, at least the minimum
    void SetValue(TimeDelta value);  // what is left below the smallest unit is dropped

protected:
    void DoSetToolTipText(const wxString& text) override;

private:
    struct Unit {
        int64_t seconds;
        SpinCtrl* spin;
    };

    int64_t ReadSpins() const;
    void SetSpins(int64_t seconds);
    void EnableSpins();
    void UserChangedValue();

    const int64_t min_;
    std::vector<Unit> units_;  // the largest first
    CheckBox* monthly_ = nullptr;
};

// Shows a duration, and edits it in a dialog.
class TimeDeltaButton : public BetterButton {
public:
    TimeDeltaButton(wxWindow* parent, const TimeDeltaOptions& options);  // starts at the minimum
    TimeDeltaButton(wxWindow* parent, TimeDeltaOptions options, TimeDelta value);

    TimeDelta GetValue() const { return value_; }
    int64_t GetSeconds() const { return value_.value_or(options_.min); }  // for buttons without "monthly"
    void SetValue(TimeDelta value);
    void OnChange(std::function<void()> callback);

private:
    void Edit();

    const TimeDeltaOptions options_;
    TimeDelta value_;
};

struct VelocityOptions {
    int64_t min_count = 0;
    int64_t max_count = 1000;
    TimeDeltaOptions period;
    std::string per_phrase = "per";
    std::string unit = {};
};

// A count in a period: "5 files per 2 days".
class VelocityCtrl : public wxPanel {
public:
    using Velocity = std::pair<int64_t, int64_t>;  // the count and the seconds

    VelocityCtrl(wxWindow* parent, const VelocityOptions& options);

    Velocity GetValue() const;
    void SetValue(Velocity velocity);

protected:
    void DoSetToolTipText(const wxString& text) override;

private:
    SpinCtrl* count_;
    TimeDeltaCtrl* period_;
};

}  // namespace tarvel::client
