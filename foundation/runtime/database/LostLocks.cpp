#include "foundation/runtime/database/LostLocks.h"

#include <atomic>

namespace tarvel {

namespace {

std::atomic<uint64_t> num_losses = 0;

}  // namespace

void NoteLostLocks() {
    ++num_losses;
}

uint64_t CountLostLocks() {
    return num_losses;
}

}  // namespace tarvel
