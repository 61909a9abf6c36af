#pragma once

#include <vector>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/downloader/network/NetworkLoginManager.h"

// The login scripts and file lookup scripts that a new library begins with.

namespace tarvel::client {

// Read from static/default at each call.
std::vector<LoginScriptPtr> GetDefaultLoginScripts();
void SetDefaultLoginManagerScripts(NetworkLoginManager& manager);

// The two file lookup scripts, as rows for the database. The first is the default favourite.
std::vector<StoredObject> GetDefaultScriptRows();

}  // namespace tarvel::client
