#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

namespace tarvel::server {

// Another server that runs on the same database folder.

// Turns the requested action ("start", "stop" or "restart") into the one to run. When a server is to be started while
// one runs, asks on the terminal what to do; without a terminal says so, and returns std::nullopt. Throws
// ShutdownException when there is nothing to do.
std::optional<std::string> ProcessStartingAction(const std::filesystem::path& db_dir, const std::string& action);

// Stops that server, and returns when it has ended. Speaks only to a server that shows the certificate of the folder.
// Throws ShutdownException with a text that says what went wrong.
void ShutdownSiblingInstance(const std::filesystem::path& db_dir);

}  // namespace tarvel::server
