#pragma once

#include <atomic>

#include "foundation/runtime/threads/SerialQueue.h"

namespace tarvel::client {

class MigrationJob;

// Runs migrations one at a time and in order, as the second may delete what the first is to copy. For the same reason,
// one that does not move everything takes along those that wait for it. Thread-safe; must outlive the workers' calls.
class MigrationQueue {
public:
    explicit MigrationQueue(Workers& workers) : queue_(workers, "tag migrations") {}

    void Add(const MigrationJob& job);  // shows its popup at once; an error is shown

private:
    SerialQueue queue_;
    std::atomic<int> num_unfinished_{0};
};

}  // namespace tarvel::client
