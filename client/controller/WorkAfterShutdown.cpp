#include "client/controller/WorkAfterShutdown.h"

#include <fmt/format.h>

#include "client/controller/DatabaseMove.h"
#include "client/db/DB.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/RunningMarker.h"

namespace tarvel::client {

namespace {

std::string DescribeRestored(const RestoredFiles& files) {
    if (files.missing == 0) return "";
    return fmt::format(
        "The backup was restored, but with files missing: {} of {}. Its last update may have broken off. The log has "
        "the names of the files.\n\nIf another backup, or the library that this one was made from, still has them, "
        "import its folder client_files: they will have their tags as before. The client will start now.",
        ToHumanInt(static_cast<int64_t>(files.missing)), ToHumanInt(static_cast<int64_t>(files.count)));
}

}  // namespace

std::optional<WorkAfterShutdown> WorkAfterShutdown::AskForRestore(ClientGUI& gui, DB& db,
                                                                  const std::filesystem::path& last) {
    const auto backup = gui.AskFolder("Select backup location.", last);
    if (!backup) return std::nullopt;
    try {
        db.CheckBackup(*backup);
    } catch (const std::exception& error) {
        Print(error.what());
        gui.ShowMessage("This backup cannot be restored", error.what());
        return std::nullopt;
    }
    const bool sure = gui.AskYesNo(
        {.title = "Are you sure?",
         .text = fmt::format(
             "Are you sure you want to restore a backup from \"{}\"?\n\nEverything in your current database will be "
             "deleted! So will all files that you imported after the backup was made, at their next run also from the "
             "folders that your export folders synchronise.\n\nThe gui will shut down, and then it will take a while "
             "to complete the restore. Once it is done, the client will restart.",
             backup->string()),
         .focus_no = true});
    if (!sure) return std::nullopt;

    return WorkAfterShutdown{.title = "restoring backup",
                             .run =
                                 [&db, backup = *backup](const ClientGUI::ShowProgress& show_text) {
                                     show_text("This can take a while. The client will restart when it is done.");
                                     const RestoredFiles files = db.RestoreBackup(backup);
                                     TG::restart = true;
                                     return DescribeRestored(files);
                                 },
                             .replaces_database = true};
}

WorkAfterShutdown WorkAfterShutdown::Move(const DatabaseMove& move) {
    return {.title = "migrating database", .run = [move](const ClientGUI::ShowProgress& show_text) {
                move.Run(show_text);
                return fmt::format("done!\n\nThe database is now in \"{}\". From now on, start the client with\n\n{}",
                                   move.destination.string(), GetLaunchCommand(move.destination));
            }};
}

bool WorkAfterShutdown::Finish(ClientGUI& gui, const std::filesystem::path& db_dir, bool threads_have_ended) const {
    Print(title + "…");
    std::string text;
    bool succeeded = true;
    try {
        if (!threads_have_ended) {
            throw TarvelException(
                "Some work of the client did not end in time, so nothing was changed. Please start the client as "
                "before and try again.");
        }
        gui.RunWithProgress(title, [&](const ClientGUI::ShowProgress& show_text) { text = run(show_text); });
    } catch (const std::exception& error) {
        PrintException();
        text = fmt::format("error!\n\n{}", error.what());
        succeeded = false;
    }
    CleanRunningFile(db_dir, "client");
    if (!text.empty()) {
        DebugPrint(text);
        gui.ShowMessage(title, text);
    }
    return succeeded;
}

}  // namespace tarvel::client
