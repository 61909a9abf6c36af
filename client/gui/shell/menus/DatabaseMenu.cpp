#include "client/controller/Controller.h"
#include "client/controller/DatabaseMove.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/gui/manage/files/MigrateDatabasePanel.h"
#include "client/gui/manage/files/ReviewFileMaintenance.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/MainMenuBar.h"
#include "client/gui/shell/menus/BackupCommands.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "client/gui/widgets/windows/Frames.h"
#include "client/media/db_actions/DuplicateActions.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/results/FileViewingStatsManager.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/files/reading/Sha256.h"

namespace tarvel::client {
namespace {

bool ConfirmJob(FrameGUI& frame, std::string_view question, YesNoOptions options = {}) {
    options.yes_label = "do it";
    options.no_label = "forget it";
    return Confirm(&frame, question, options);
}

// An item that asks, and then queues a job for the database.
void AppendJobItem(wxMenu* menu, FrameGUI& frame, std::string_view label, std::string_view description,
                   const WriteAction<void()>& job, const char* question, const YesNoOptions& options = {}) {
    AppendMenuItem(menu, label, description, [&frame, &job, question, options] {
        if (ConfirmJob(frame, question, options)) frame.context().db().Write(job);
    });
}

void SetPassword(FrameGUI& frame) {
    const auto password =
        EnterText(&frame,
                  "You can set a password that will be asked for whenever the client starts. It only stops casual "
                  "viewers: your files and your database are not encrypted.\n\nIf you forget it, it can only be "
                  "removed by editing the database by hand.\n\nLeave the box empty to remove the password.",
                  {.allow_blank = true, .password = true});
    if (!password) return;
    if (!password->empty()) {
        const auto repeated = EnterText(&frame, "Please enter the password again.", {.password = true});
        if (!repeated) return;
        if (repeated != password) {
            return ShowMessageBox(&frame, "Those were two different passwords, so nothing was changed.");
        }
    }

    // Any save of the options that is queued behind this write must hold the new digest too.
    const auto text = password->empty() ? std::nullopt : password;
    ChangeLegacyOptions(frame.context(), [&](LegacyOptions& options) {
        options.password = text ? std::optional<Bytes>(GetSHA256(Bytes(*text))) : std::nullopt;
    });
    frame.context().db().Write(action::set_password, text);
}

void MigrateDatabase(FrameGUI& frame) {
    std::optional<DatabaseMove> move;
    ReviewInDialog<MigrateDatabasePanel>(&frame, "migrate database", frame.context(),
                                         [&move](DatabaseMove asked) { move = std::move(asked); });
    frame.menu_bar().DirtyMenu(MenuName::DATABASE);
    if (move && !frame.context().controller().Close(WorkAfterShutdown::Move(*move)))
        ShowMessageBox(&frame, "The client did not exit, so the database was not moved.");
}

// Returns whether the user wants the full job.
std::optional<bool> AskThoroughness(FrameGUI& frame, std::string_view explanation, std::string_view title) {
    const int answer =
        GetYesNo(&frame, explanation, {.title = std::string(title), .yes_label = "soft", .no_label = "full"});
    return answer == wxID_CANCEL ? std::nullopt : std::optional(answer == wxID_NO);
}

void VacuumDatabase(FrameGUI& frame) {
    if (!frame.context().options().GetNoneableInteger("maintenance_vacuum_period_days")) {
        return ShowMessageBox(&frame,
                              "Vacuuming is switched off, as you chose or because a vacuum failed. To switch it on "
                              "again, set a number of days under file > options > maintenance and processing.");
    }
    const auto full = AskThoroughness(frame,
                                      "A vacuum rebuilds the database files, which defragments them and frees unused "
                                      "space. It can take a long time, and the database is locked meanwhile.\n\nA soft "
                                      "vacuum only does the files that are due. A full one does them all.",
                                      "Choose how thorough your vacuum will be.");
    if (full) frame.context().db().Write(action::vacuum, MAINTENANCE_FORCED, std::nullopt, *full);
}

void AnalyzeDatabase(FrameGUI& frame) {
    const auto full =
        AskThoroughness(frame,
                        "An analyze gathers statistics about the database's tables, which help it to plan quick "
                        "searches. The database is locked meanwhile.\n\nA soft analyze only does the tables that are "
                        "due, for two minutes at most. A full one does them all.",
                        "Choose how thorough your analyze will be.");
    if (full)
        frame.context().db().Write(action::analyze, MAINTENANCE_FORCED,
                                   *full ? std::nullopt : std::optional(GetNow() + 120), *full);
}

void ClearOrphanFiles(FrameGUI& frame) {
    std::string question =
        "This will examine every file in your file storage and remove those that the database does not expect. It may "
        "take some time, and your files may be inaccessible meanwhile.";
    if (!frame.context().files().AllLocationsAreDefault()) {
        question +=
            "\n\nSome of your files lie outside the database folder. If another library keeps its files in the same "
            "place, as a copy of this one does, it will lose them!";
    }
    if (!ConfirmJob(frame, question)) return;
    const int answer = GetYesNo(
        &frame, "What would you like to do with the orphaned files? Note that all orphaned thumbnails will be deleted.",
        {.title = "Choose what do to with the orphans.",
         .yes_label = "move them somewhere",
         .no_label = "delete them"});
    if (answer == wxID_CANCEL) return;
    std::optional<std::filesystem::path> folder;
    if (answer == wxID_YES) {
        folder = ChooseFolder(&frame, "Select location.");
        if (!folder) return;
    }
    GUIContext& context = frame.context();
    context.workers().CallToThread("clear orphan files", [&context, folder] { context.files().ClearOrphans(folder); });
}

// Runs a change of the stored statistics, which by then include those that were only in memory.
void ChangeViewingStats(FrameGUI& frame, std::string_view what, std::function<void(TarvelDB&)> change) {
    frame.tasks().Run(
        "change the file viewing statistics",
        [&context = frame.context(), change] {
            context.viewing_stats().Flush();
            change(context.db());
        },
        [&frame, what] {
            ShowMessageBox(&frame,
                           fmt::format("{} done! Please restart the client to see the changes in the UI.", what));
        });
}

void ClearFileViewingStats(FrameGUI& frame) {
    if (!ConfirmJob(frame, "Are you sure you want to delete _all_ file viewing records? This cannot be undone.",
                    {.focus_no = true}))
        return;
    ChangeViewingStats(frame, "Delete", [](TarvelDB& db) {
        const ContentUpdate clear(CONTENT_TYPE_FILE_VIEWING_STATS, CONTENT_UPDATE_ADVANCED,
                                  AdvancedRow{"clear", std::nullopt});
        WriteContentUpdatesSynchronous(db, {{COMBINED_LOCAL_FILE_SERVICE_KEY, {clear}}});
    });
}

void CullFileViewingStats(FrameGUI& frame) {
    if (!ConfirmJob(
            frame,
            "This corrects your file viewing statistics by the minimum and maximum view times in the options.\n\n"
            "For instance, with a minimum of 2 seconds, a file that has 100 views totalling 100 seconds is cut to 50 "
            "views. With a maximum of 60 seconds, a file that has 10 views totalling 100,000 seconds is cut to 600 "
            "seconds.\n\nThis cannot be undone.",
            {.focus_no = true})) {
        return;
    }
    ChangeViewingStats(frame, "Cull", [](TarvelDB& db) { db.WriteSynchronous(action::cull_file_viewing_statistics); });
}

void AppendBackupItems(wxMenu* menu, FrameGUI& frame) {
    GUIContext& context = frame.context();
    const auto set_up = [&frame] { SetupBackupPath(frame); };
    if (context.options().GetNoneableString("backup_path")) {
        AppendMenuItem(menu, "update database backup", "Copy the database and the files to the backup location.",
                       [&frame] { BackupDatabase(frame); });
        AppendMenuItem(menu, "change database backup location", "Choose another folder for the backup.", set_up);
    } else {
        AppendMenuItem(menu, "set up a database backup location", "Choose a folder for backups.", set_up);
    }
    AppendSeparator(menu);
    AppendMenuItem(menu, "restore from a database backup", "Replace the database and the files with a backup.",
                   [&context] { context.controller().RestoreDatabase(); });
    AppendSeparator(menu);
}

void FillMaintainMenu(wxMenu* menu, FrameGUI& frame) {
    GUIContext& context = frame.context();
    wxMenu* files = AppendSubmenu(menu, "file maintenance");
    AppendMenuItem(files, "review scheduled jobs", "See, run and add the jobs that look after your files.",
                   [&frame] { ShowInFrame<ReviewFileMaintenance>(&frame, "file maintenance", frame.context()); });
    AppendSeparator(files);
    AppendOptionItem(files, context, "work during idle time", "Let file maintenance work while you are away.",
                     "file_maintenance_during_idle");
    AppendOptionItem(files, context, "work during normal time",
                     "Let file maintenance work, slowly, while you use the client.", "file_maintenance_during_active");

    AppendMenuItem(menu, "vacuum", "Defragment the database.", [&frame] { VacuumDatabase(frame); });
    AppendMenuItem(menu, "analyze", "Refresh the statistics by which the database plans its searches.",
                   [&frame] { AnalyzeDatabase(frame); });
    AppendMenuItem(menu, "clear orphan files", "Remove stored files that the database does not know.",
                   [&frame] { ClearOrphanFiles(frame); });
    AppendJobItem(menu, frame, "clear orphan file records", "Delete files whose records contradict each other.",
                  action::clear_orphan_file_records,
                  "This will look for files that the database lists as local in one place but not in another, and "
                  "delete them, the files as well as their records. It is only needed after a fault, and the database "
                  "is locked meanwhile.",
                  {.focus_no = true});
    if (context.options().GetBoolean("advanced_mode")) {
        AppendJobItem(menu, frame, "clear orphan tables", "Remove the tables of services that no longer exist.",
                      action::clear_orphan_tables,
                      "This will delete the database tables that belong to services that no longer exist. It is only "
                      "needed after a fault. Make a backup first!",
                      {.focus_no = true});
    }
}

void FillRegenerateMenu(wxMenu* menu, FrameGUI& frame) {
    AppendJobItem(menu, frame, "autocomplete cache", "Count all tags again.", action::regenerate_ac_cache,
                  "This will delete and recreate the cache of tag counts, which fixes wrong numbers in the "
                  "autocomplete. With many tags it can take a long time, and the database is locked meanwhile.");
    AppendJobItem(menu, frame, "similar files search tree", "Rebuild the index of similar files.",
                  action::regenerate_similar_files,
                  "This will delete and recreate the search tree for similar files, which helps if such searches fail "
                  "or have become slow. With many files it can take a while, and the database is locked meanwhile.");
}

}  // namespace

void FillDatabaseMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    AppendMenuItem(menu, "set a password", "Have the client ask for a password when it starts.",
                   [&frame] { SetPassword(frame); });
    AppendSeparator(menu);
    if (frame.context().files().AllLocationsAreDefault()) AppendBackupItems(menu, frame);
    AppendMenuItem(menu, "migrate database", "Move the files or the database to other drives.",
                   [&frame] { MigrateDatabase(frame); });
    AppendSeparator(menu);

    FillMaintainMenu(AppendSubmenu(menu, "maintain"), frame);
    AppendJobItem(
        AppendSubmenu(menu, "check"), frame, "database integrity", "Look for damage in the database files.",
        action::db_integrity,
        "This will check the database for missing and invalid entries. It may take several minutes to complete.",
        {.title = "Run integrity check?"});
    FillRegenerateMenu(AppendSubmenu(menu, "regenerate"), frame);
    AppendSeparator(menu);

    wxMenu* statistics = AppendSubmenu(menu, "file viewing statistics");
    AppendMenuItem(statistics, "clear all file viewing statistics", "Forget all views of all files.",
                   [&frame] { ClearFileViewingStats(frame); });
    AppendMenuItem(statistics, "cull file viewing statistics based on current min/max values",
                   "Correct the views that are shorter or longer than the options allow.",
                   [&frame] { CullFileViewingStats(frame); });
}

}  // namespace tarvel::client
