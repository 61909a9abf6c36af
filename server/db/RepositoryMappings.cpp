#include "server/db/RepositoryMappings.h"

#include <fmt/format.h>

namespace tarvel::server {

void RepositoryMappings::Add(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids,
                             const ContentChange& change, bool overrule) {
    const std::string where_deleted = " WHERE service_tag_id = ? AND service_hash_id = ?;";
    const std::string forget = fmt::format("DELETE FROM {}{}", tables_.deleted_mappings, where_deleted);
    const std::string publish_again =
        fmt::format("UPDATE {} SET mapping_timestamp = ?{}", tables_.deleted_mappings, where_deleted);
    const std::string add = fmt::format(
        "INSERT OR IGNORE INTO {} (service_tag_id, service_hash_id, account_id, mapping_timestamp) VALUES (?, ?, ?, "
        "?);",
        tables_.current_mappings);
    for (int64_t service_hash_id : service_hash_ids) {
        if (overrule) {
            db_.Execute(forget, service_tag_id, service_hash_id);
        } else if (db_.Execute(publish_again, change.timestamp, service_tag_id, service_hash_id) > 0) {
            continue;
        }
        db_.Execute(add, service_tag_id, service_hash_id, change.account_id, change.timestamp);
    }
}

void RepositoryMappings::AddToFilesOf(int64_t service_tag_id, int64_t new_service_tag_id, const ContentChange& change) {
    db_.Execute(
        fmt::format("INSERT OR IGNORE INTO {} (service_tag_id, service_hash_id, account_id, mapping_timestamp) SELECT "
                    "?1, service_hash_id, ?2, ?3 FROM {} AS child WHERE service_tag_id = ?4 AND NOT EXISTS (SELECT 1 "
                    "FROM {} WHERE service_tag_id = ?1 AND service_hash_id = child.service_hash_id);",
                    tables_.current_mappings, tables_.current_mappings, tables_.deleted_mappings),
        new_service_tag_id, change.account_id, change.timestamp, service_tag_id);
}

void RepositoryMappings::Petition(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids,
                                  int64_t account_id, int64_t reason_id) {
    const std::string petition = fmt::format(
        "INSERT OR REPLACE INTO {} (service_tag_id, service_hash_id, account_id, reason_id) SELECT service_tag_id, "
        "service_hash_id, ?, ? FROM {} WHERE service_tag_id = ? AND service_hash_id = ?;",
        tables_.petitioned_mappings, tables_.current_mappings);
    for (int64_t service_hash_id : service_hash_ids) {
        db_.Execute(petition, account_id, reason_id, service_tag_id, service_hash_id);
    }
}

void RepositoryMappings::Delete(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids,
                                const ContentChange& change) {
    const std::string remove =
        fmt::format("DELETE FROM {} WHERE service_tag_id = ? AND service_hash_id = ?;", tables_.current_mappings);
    const std::string record = fmt::format(
        "INSERT OR IGNORE INTO {} (service_tag_id, service_hash_id, account_id, mapping_timestamp) VALUES (?, ?, ?, "
        "?);",
        tables_.deleted_mappings);
    for (int64_t service_hash_id : service_hash_ids) {
        if (db_.Execute(remove, service_tag_id, service_hash_id) == 0) continue;
        SettlePetitions(service_tag_id, service_hash_id, 1);
        db_.Execute(record, service_tag_id, service_hash_id, change.account_id, change.timestamp);
    }
}

void RepositoryMappings::DenyPetitions(int64_t service_tag_id, const std::vector<int64_t>& service_hash_ids,
                                       const ContentChange& change) {
    const std::string publish_again =
        fmt::format("UPDATE {} SET mapping_timestamp = ? WHERE service_tag_id = ? AND service_hash_id = ?;",
                    tables_.current_mappings);
    for (int64_t service_hash_id : service_hash_ids) {
        if (SettlePetitions(service_tag_id, service_hash_id, -1)) {
            db_.Execute(publish_again, change.timestamp, service_tag_id, service_hash_id);
        }
    }
}

bool RepositoryMappings::SettlePetitions(int64_t service_tag_id, int64_t service_hash_id, int64_t reward) {
    const std::string petitions =
        fmt::format(" FROM {} WHERE service_tag_id = ? AND service_hash_id = ?;", tables_.petitioned_mappings);
    auto petitioners = db_.QueryList<int64_t>("SELECT account_id" + petitions, service_tag_id, service_hash_id);
    if (petitioners.empty()) return false;
    for (int64_t petitioner : petitioners) scores_.Reward(petitioner, reward);
    db_.Execute("DELETE" + petitions, service_tag_id, service_hash_id);
    return true;
}

int64_t RepositoryMappings::GetNumFiles(int64_t service_tag_id) const {
    return *db_.QueryOne<int64_t>(
        fmt::format("SELECT COUNT(*) FROM {} WHERE service_tag_id = ?;", tables_.current_mappings), service_tag_id);
}

}  // namespace tarvel::server
