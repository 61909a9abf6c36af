#pragma once

#include <functional>

#include "client/core/options/LegacyOptions.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// Empties the trash, oldest files first, as far as the user's limits of its size and age want it. For a daemon. Works
// in small steps, each after the client has nothing else to do.
void MaintainTrash(TarvelDB& db, const LegacyOptionsSnapshot& options, const std::function<void()>& wait_until_free);

}  // namespace tarvel::client
