#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "client/controller/ClientGUI.h"

namespace tarvel::client {

class DB;
struct DatabaseMove;

// What the user closes the client for, because the database must be closed and its files unused: to put a backup in its
// place, or to move it to another folder. Made and finished on the GUI thread.
struct WorkAfterShutdown {
    // Lets the user choose a backup, beginning in the folder of the last one. Returns std::nullopt when the user wants
    // to restore none.
    static std::optional<WorkAfterShutdown> AskForRestore(ClientGUI& gui, DB& db, const std::filesystem::path& last);
    static WorkAfterShutdown Move(const DatabaseMove& move);

    // Does the work if all threads have ended. Then it lets other clients use the folder again, and tells the user how
    // it went. Returns false on failure.
    bool Finish(ClientGUI& gui, const std::filesystem::path& db_dir, bool threads_have_ended) const;

    std::string title;                                               // of the windows that tell of it
    std::function<std::string(const ClientGUI::ShowProgress&)> run;  // returns what the user is told, if anything
    bool replaces_database = false;                                  // then nobody needs to maintain the old one before
};

}  // namespace tarvel::client
