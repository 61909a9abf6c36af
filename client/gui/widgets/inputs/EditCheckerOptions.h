#pragma once

#include "client/core/import_options/CheckerOptions.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class CheckBox;
class SpinCtrl;
class StaticBox;
class TimeDeltaCtrl;
class VelocityCtrl;

// Edits how often a watcher or a subscription checks its source, and when it gives up.
class EditCheckerOptions : public EditPanel<CheckerOptions> {
public:
    EditCheckerOptions(wxWindow* parent, const CheckerOptions& options);

    CheckerOptions GetValue() override;
    void SetValue(const CheckerOptions& options);

private:
    StaticBox* MakeDefaultsBox();
    void ShowChosenBox();

    VelocityCtrl* death_file_velocity_;
    CheckBox* is_static_;

    StaticBox* reactive_box_;
    SpinCtrl* intended_files_per_check_;
    TimeDeltaCtrl* never_faster_than_;
    TimeDeltaCtrl* never_slower_than_;

    StaticBox* static_box_;
    TimeDeltaCtrl* static_period_;
};

}  // namespace tarvel::client
