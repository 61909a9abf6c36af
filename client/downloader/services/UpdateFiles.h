#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel {
class SerialisableBase;
}

// The update files of repositories, and their way from one client to another without a server. For workers.

namespace tarvel::client {

struct ImportContext;

std::optional<Mime> GetUpdateMime(const SerialisableBase& object);  // nullopt for anything but an update
Bytes ReadFileBytes(const std::filesystem::path& path);             // throws std::system_error

// Both show their progress in a popup that can cancel them, and go on after a file that fails.
void ImportUpdateFiles(const ImportContext& client, const std::vector<std::filesystem::path>& paths);
void ExportUpdateFiles(const ImportContext& client, const std::string& service_name, const std::set<Hash>& hashes,
                       const std::filesystem::path& folder);

}  // namespace tarvel::client
