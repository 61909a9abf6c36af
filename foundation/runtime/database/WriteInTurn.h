#pragma once

#include <type_traits>
#include <utility>

#include "foundation/base/Globals.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel {

// For each of the many writes of one command: waits, so that others get their turn in between. Once the program ends it
// only queues the write, as the database would soon take no more of them.
template <class... Parameters>
void WriteInTurn(TarvelDB& db, const WriteAction<void(Parameters...)>& action,
                 std::type_identity_t<Parameters>... arguments) {
    if (TG::program_is_shutting_down) {
        db.Write(action, std::move(arguments)...);
    } else {
        db.WriteSynchronous(action, std::move(arguments)...);
    }
}

}  // namespace tarvel
