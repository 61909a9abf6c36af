#include "server/db/RepositoryFiles.h"

#include <fmt/format.h>

namespace tarvel::server {

bool RepositoryFiles::Add(int64_t service_hash_id, const ContentChange& change, bool overrule) {
    if (overrule) {
        db_.Execute(fmt::format("DELETE FROM {} WHERE service_hash_id = ?;", tables_.deleted_files), service_hash_id);
    } else if (PublishAgain(tables_.deleted_files, service_hash_id, change)) {
        return false;
    }
    return db_.Execute(
               fmt::format("INSERT OR IGNORE INTO {} (service_hash_id, account_id, file_timestamp) VALUES (?, ?, ?);",
                           tables_.current_files),
               service_hash_id, change.account_id, change.timestamp) > 0;
}

void RepositoryFiles::Petition(const std::vector<int64_t>& service_hash_ids, int64_t account_id, int64_t reason_id) {
    for (int64_t service_hash_id : service_hash_ids) {
        db_.Execute(fmt::format("INSERT OR REPLACE INTO {} (service_hash_id, account_id, reason_id) SELECT "
                                "service_hash_id, ?, ? FROM {} WHERE service_hash_id = ?;",
                                tables_.petitioned_files, tables_.current_files),
                    account_id, reason_id, service_hash_id);
    }
}

void RepositoryFiles::Delete(const std::vector<int64_t>& service_hash_ids, const ContentChange& change) {
    for (int64_t service_hash_id : service_hash_ids) {
        if (db_.Execute(fmt::format("DELETE FROM {} WHERE service_hash_id = ?;", tables_.current_files),
                        service_hash_id) == 0) {
            continue;
        }
        SettlePetitions(service_hash_id, 1);
        db_.Execute(
            fmt::format("INSERT OR IGNORE INTO {} (service_hash_id, account_id, file_timestamp) VALUES (?, ?, ?);",
                        tables_.deleted_files),
            service_hash_id, change.account_id, change.timestamp);
    }
}

void RepositoryFiles::DenyPetitions(const std::vector<int64_t>& service_hash_ids, const ContentChange& change) {
    for (int64_t service_hash_id : service_hash_ids) {
        if (SettlePetitions(service_hash_id, -1)) PublishAgain(tables_.current_files, service_hash_id, change);
    }
}

bool RepositoryFiles::PublishAgain(const std::string& table, int64_t service_hash_id, const ContentChange& change) {
    return db_.Execute(fmt::format("UPDATE {} SET file_timestamp = ? WHERE service_hash_id = ?;", table),
                       change.timestamp, service_hash_id) > 0;
}

bool RepositoryFiles::SettlePetitions(int64_t service_hash_id, int64_t reward) {
    const std::string petitions = fmt::format(" FROM {} WHERE service_hash_id = ?;", tables_.petitioned_files);
    const auto petitioners = db_.QueryList<int64_t>("SELECT account_id" + petitions, service_hash_id);
    for (int64_t petitioner : petitioners) scores_.Reward(petitioner, reward);
    db_.Execute("DELETE" + petitions, service_hash_id);
    return !petitioners.empty();
}

int64_t RepositoryFiles::GetTotalSize() const {
    int64_t current =
        *db_.QueryOne<int64_t>(fmt::format("SELECT COALESCE(SUM(size), 0) FROM {} CROSS JOIN {} USING "
                                           "(service_hash_id) CROSS JOIN files_info USING (master_hash_id);",
                                           tables_.current_files, tables_.hash_id_map));
    int64_t pending = *db_.QueryOne<int64_t>(fmt::format(
        "SELECT COALESCE(SUM(size), 0) FROM {} CROSS JOIN files_info USING (master_hash_id);", tables_.pending_files));
    return current + pending;
}

}  // namespace tarvel::server
