#pragma once

#include <filesystem>
#include <functional>

#include "foundation/network/repository/Credentials.h"

namespace tarvel::client {

struct ImportContext;

// Starts the installation's server on the folder, claims its administrator account, and gives it a tag and a file
// repository. The server outlives the client. `add_admin_service` adds the administration service to the client and
// returns its key. Tells the user of each step; for a worker.
void SetUpLocalServer(const ImportContext& client, const std::filesystem::path& db_dir,
                      const std::function<ServiceKey(const repository::Credentials&)>& add_admin_service);

}  // namespace tarvel::client
