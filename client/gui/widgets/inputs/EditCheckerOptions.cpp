#include "client/gui/widgets/inputs/EditCheckerOptions.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/inputs/TimeControls.h"

namespace tarvel::client {

namespace {

constexpr const char* HELP =
    "These options govern how often a watcher or a subscription checks for new files, and when it stops.\n\n"
    "Please do not change them unless you understand what they mean: checking too often wastes your bandwidth and "
    "that of the site.\n\n"
    "The file velocity is the number of files that appeared in a certain period before the most recent check.\n\n"
    "The next check is timed so that about the intended number of new files will have arrived by then. With 10 files "
    "per 24 hours and 5 intended files per check, the next check is 12 hours after the previous one. It is never "
    "sooner than the 'never check faster' period, nor later than the 'never check slower' period.\n\n"
    "If you just want a check at a fixed interval, tick the box for a simpler, static panel.\n\n"
    "When the velocity falls below the 'stop checking' value, the checker considers the source dead and makes no "
    "more checks until you press 'check now'.\n\n"
    "If you are unsure, the 'reasonable defaults' are good fallbacks.";

// The label of each button, and the name of its defaults.
constexpr std::pair<const char*, const char*> DEFAULTS[] = {
    {"thread", "thread"},
    {"slow thread", "slow thread"},
    {"faster tag subscription", "fast tag subscription"},
    {"medium tag/artist subscription", "artist subscription"},
    {"slower tag subscription", "slow tag subscription"},
};

TimeDeltaOptions DownToMinutes(int64_t min) {
    return {.min = min, .days = true, .hours = true, .minutes = true};
}

}  // namespace

EditCheckerOptions::EditCheckerOptions(wxWindow* parent, const CheckerOptions& options) : EditPanel(parent) {
    const LayoutItem help = HelpRow(this, HELP, "Show help regarding these checker options.");
    StaticBox* defaults = MakeDefaultsBox();

    death_file_velocity_ = new VelocityCtrl(this, {.period = DownToMinutes(60), .per_phrase = "in", .unit = "files"});
    is_static_ = new CheckBox(this);
    is_static_->OnChange([this] { ShowChosenBox(); });

    reactive_box_ = new StaticBox(this, "reactive checking");
    intended_files_per_check_ = new SpinCtrl(reactive_box_, 1, 1000);
    never_faster_than_ =
        new TimeDeltaCtrl(reactive_box_, {.min = 30, .days = true, .hours = true, .minutes = true, .seconds = true});
    never_slower_than_ = new TimeDeltaCtrl(reactive_box_, DownToMinutes(600));
    reactive_box_->Add(WrapInGrid(reactive_box_, {
                                                     {"intended new files per check: ", intended_files_per_check_},
                                                     {"never check faster than once per: ", never_faster_than_},
                                                     {"never check slower than once per: ", never_slower_than_},
                                                 }));

    static_box_ = new StaticBox(this, "static checking");
    static_period_ = new TimeDeltaCtrl(static_box_, DownToMinutes(180));
    static_box_->Add(WrapInGrid(static_box_, {{"check period: ", static_period_}}));

    SetSizer(Column({
        help,
        defaults,
        WrapInGrid(this, {{"stop checking if new files found falls below: ", death_file_velocity_},
                          {"just check at a static, regular interval: ", is_static_}}),
        reactive_box_,
        static_box_,
    }));
    SetValue(options);
}

StaticBox* EditCheckerOptions::MakeDefaultsBox() {
    auto* box = new StaticBox(this, "reasonable defaults");
    LayoutItems buttons;
    for (const auto& defaults : DEFAULTS) {
        buttons.emplace_back(new BetterButton(
            box, defaults.first, [this, name = defaults.second] { SetValue(GetDefaultCheckerOptions(name).value()); }));
    }
    box->Add(EvenRow(buttons));
    return box;
}

void EditCheckerOptions::ShowChosenBox() {
    static_box_->Show(is_static_->GetValue());
    reactive_box_->Show(!is_static_->GetValue());
    Layout();
    PostSizeChangedEvent(this);
}

void EditCheckerOptions::SetValue(const CheckerOptions& options) {
    death_file_velocity_->SetValue({options.death_file_velocity.files, options.death_file_velocity.seconds});
    intended_files_per_check_->SetValue(static_cast<int>(options.intended_files_per_check));
    never_faster_than_->SetValue(options.never_faster_than);
    never_slower_than_->SetValue(options.never_slower_than);
    static_period_->SetValue(options.never_faster_than);
    is_static_->SetValue(options.never_faster_than == options.never_slower_than);
    ShowChosenBox();
}

CheckerOptions EditCheckerOptions::GetValue() {
    const bool is_static = is_static_->GetValue();
    const auto [files, seconds] = death_file_velocity_->GetValue();
    return {intended_files_per_check_->GetValue(),
            (is_static ? static_period_ : never_faster_than_)->GetSeconds(),
            (is_static ? static_period_ : never_slower_than_)->GetSeconds(),
            {files, seconds}};
}

}  // namespace tarvel::client
