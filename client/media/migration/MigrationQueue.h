#pragma once

#include <memory>
#include <vector>

#include "foundation/runtime/threads/SerialQueue.h"

namespace tarvel::client {

class JobKey;
class MigrationJob;

// Runs migrations one at a time and in order, as the second may delete what the first is to copy. For the same reason,
// one that does not move everything takes along those that wait for it. Must outlive the workers' calls.
class MigrationQueue {
public:
    explicit MigrationQueue(Workers& workers) : queue_(workers, "tag migrations") {}

    void Add(const MigrationJob& job);  // on the GUI thread; shows its popup at once; an error is shown

private:
    struct Migration {
        std::shared_ptr<JobKey> popup;
        bool has_moved_all = false;  // only for the queue's calls
    };

    SerialQueue queue_;
    std::vector<std::shared_ptr<Migration>> unfinished_;
};

}  // namespace tarvel::client
