#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarvel {

// The marker that keeps a second copy of a program ("client" or "server") from using one database folder: a file there
// that names the running process by its id and the time it was created. Both must match a living process, so that the
// marker of a crashed run stops nobody. The name of the machine follows, since others may share the folder.

// Marks this process, unless another one runs there: then it returns false. Of several that start at once, one
// succeeds.
[[nodiscard]] bool RecordRunningStart(const std::filesystem::path& database_folder, std::string_view program);
// Removes the marker of this process; never that of another.
void CleanRunningFile(const std::filesystem::path& database_folder, std::string_view program);

// Whether the last run left its marker behind. Asked before this run writes its own.
bool LastShutdownWasBad(const std::filesystem::path& database_folder, std::string_view program);

// Whether another process runs there now. False when that cannot be learned.
bool IsAlreadyRunning(const std::filesystem::path& database_folder, std::string_view program);

// The name of the machine that left its marker there, if that is another one. Whether the program still runs on it
// cannot be learned.
std::optional<std::string> FindOtherMachine(const std::filesystem::path& database_folder, std::string_view program);

// The TCP ports on which the marked process listens. No value when there is none or it cannot be asked.
std::optional<std::vector<int>> GetSiblingProcessPorts(const std::filesystem::path& database_folder,
                                                       std::string_view program);

}  // namespace tarvel
