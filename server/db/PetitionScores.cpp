#include "server/db/PetitionScores.h"

namespace tarvel::server {

namespace {

constexpr int SCORE_PETITION = 0;

}  // namespace

void PetitionScores::Reward(int64_t account_id, int64_t amount) {
    db_.Execute(
        "INSERT INTO account_scores (service_id, account_id, score_type, score) VALUES (?, ?, ?, ?) "
        "ON CONFLICT DO UPDATE SET score = score + excluded.score;",
        service_id_, account_id, SCORE_PETITION, amount);
}

int64_t PetitionScores::Get(int64_t account_id) const {
    return db_
        .QueryOne<int64_t>(
            "SELECT score FROM account_scores WHERE service_id = ? AND account_id = ? AND score_type = ?;", service_id_,
            account_id, SCORE_PETITION)
        .value_or(0);
}

}  // namespace tarvel::server
