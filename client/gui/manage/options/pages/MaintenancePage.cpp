#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {
namespace {

void AddIdle(OptionGroup box) {
    const auto minutes = [](const char* none_phrase) {
        return NoneableSpinOptions{
            .none_phrase = none_phrase, .min = 1, .max = 1000, .unit = "minutes", .multiplier = 60};
    };
    CheckBox* run = box.Tick(&LegacyOptions::idle_normal);
    wxWindow* browsing = box.NoneableSpin(&LegacyOptions::idle_period, minutes("ignore normal browsing"));
    wxWindow* mouse = box.NoneableSpin(&LegacyOptions::idle_mouse_period, minutes("ignore mouse movements"));
    wxWindow* cpu = box.NoneableSpin(&LegacyOptions::idle_cpu_max,
                                     {.none_phrase = "ignore cpu usage", .min = 5, .max = 99, .unit = "%"});
    box.Rows({
        {"Run maintenance jobs when the client is idle and the system is not otherwise busy: ", run},
        {"Assume the client is idle if no general browsing activity has occurred in the past: ", browsing},
        {"Assume the client is idle if the mouse has not been moved in the past: ", mouse},
        {"Assume the system is busy if any CPU core has recent average usage above: ", cpu},
    });

    const auto enable = [=] {
        for (wxWindow* condition : {browsing, mouse, cpu}) condition->Enable(run->GetValue());
    };
    run->OnChange(enable);
    enable();
}

void AddShutdown(OptionGroup box) {
    auto* run = box.Choice(&LegacyOptions::idle_shutdown, ToChoices<IdleShutdownAction>(idle_string_lookup));
    wxWindow* period = box.Duration("shutdown_work_period", 60);
    wxWindow* minutes = box.Spin(&LegacyOptions::idle_shutdown_max_minutes, 1, 1440);
    box.Rows({
        {"Run jobs on shutdown: ", run},
        {"Only run shutdown jobs once per: ", period},
        {"Max number of minutes to run shutdown jobs: ", minutes},
    });

    const auto enable = [=] {
        for (wxWindow* limit : {period, minutes}) limit->Enable(run->GetValue() != IDLE_NOT_ON_SHUTDOWN);
    };
    run->OnChange(enable);
    enable();
}

wxWindow* MakeThrottle(OptionGroup box, IntegerOption count, IntegerOption period) {
    auto* throttle = new VelocityCtrl(box.window(), {.min_count = 1,
                                                     .max_count = 1000,
                                                     .period = {.min = 1, .minutes = true, .seconds = true},
                                                     .per_phrase = "every",
                                                     .unit = "heavy work units"});
    throttle->SetValue({box.options().GetInteger(count), box.options().GetInteger(period)});
    SetToolTipText(throttle,
                   "Reparsing a file's metadata counts as one work unit, and quicker jobs as fractions of one. The "
                   "count restarts from zero when the client restarts.");
    return box.Bind(throttle, [=](ClientOptions& options, VelocityCtrl::Velocity velocity) {
        options.SetInteger(count, velocity.first);
        options.SetInteger(period, velocity.second);
    });
}

void AddFileMaintenance(OptionGroup box) {
    box.Note(
        "Scheduled jobs such as reparsing file metadata and regenerating thumbnails are performed in the background.",
        860);
    box.Rows({
        {"Run file maintenance during idle time: ", box.Tick("file_maintenance_during_idle")},
        {"Idle throttle: ",
         MakeThrottle(box, "file_maintenance_idle_throttle_files", "file_maintenance_idle_throttle_time_delta")},
        {"Run file maintenance during normal time: ", box.Tick("file_maintenance_during_active")},
        {"Normal throttle: ",
         MakeThrottle(box, "file_maintenance_active_throttle_files", "file_maintenance_active_throttle_time_delta")},
    });
}

}  // namespace

void FillMaintenancePage(OptionGroup page) {
    OptionGroup jobs = page.Box("when to run high cpu jobs");
    jobs.Note(
        "***\nIf you are a new user, leave these options alone. Do not set the client to be idle all the time.\n***\n"
        "Heavy maintenance, such as reformatting the database or processing many tags from a repository, blocks the "
        "gui and can take a long time on a slow machine. These jobs can run when the client is idle, on shutdown, both "
        "or neither. A job is abandoned when the client stops being idle, though not always at once, and none starts "
        "while the client thinks that the system is busy.",
        860);
    AddIdle(jobs.Box("idle"));
    AddShutdown(jobs.Box("shutdown"));

    AddFileMaintenance(page.Box("file maintenance"));

    OptionGroup vacuum = page.Box("vacuum");
    vacuum.Rows(
        {{"Number of days to wait between vacuums: ",
          WithToolTip(vacuum.NoneableSpin("maintenance_vacuum_period_days",
                                          {.none_phrase = "do not automatically vacuum", .min = 28, .max = 1000}),
                      "A vacuum fully defragments the database. On a slow drive it does about 1MB/s, so 180 days or "
                      "more are sensible there.")}});
}

}  // namespace tarvel::client
