#pragma once

#include <cstdint>

#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::server {

// How well the proposals of each account of a service have done: an approval counts for it, a denial against it. Used
// on the database's thread.
class PetitionScores {
public:
    PetitionScores(Sqlite& db, int64_t service_id) : db_(db), service_id_(service_id) {}

    void Reward(int64_t account_id, int64_t amount);
    int64_t Get(int64_t account_id) const;

private:
    Sqlite& db_;
    const int64_t service_id_;
};

}  // namespace tarvel::server
