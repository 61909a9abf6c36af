#include "server/db/RepositoryTagPairs.h"

#include <algorithm>

#include <fmt/format.h>

namespace tarvel::server {

namespace {

std::string GetColumns(ContentType content_type, const std::string& kind, const std::string& separator) {
    bool parents = content_type == CONTENT_TYPE_TAG_PARENTS;
    return (parents ? "child_" : "bad_") + kind + separator + (parents ? "parent_" : "good_") + kind;
}

std::string GetCondition(ContentType content_type, const std::string& kind) {
    return fmt::format(" WHERE {} = ?", GetColumns(content_type, kind, " = ? AND "));
}

}  // namespace

RepositoryTagPairs::RepositoryTagPairs(ContentType content_type, Sqlite& db, RepositoryTables& tables,
                                       PetitionScores& scores, const RepositoryMappings& mappings)
    : db_(db),
      tables_(tables),
      scores_(scores),
      mappings_(mappings),
      current_(content_type == CONTENT_TYPE_TAG_PARENTS ? tables.current_tag_parents : tables.current_tag_siblings),
      deleted_(content_type == CONTENT_TYPE_TAG_PARENTS ? tables.deleted_tag_parents : tables.deleted_tag_siblings),
      pending_(content_type == CONTENT_TYPE_TAG_PARENTS ? tables.pending_tag_parents : tables.pending_tag_siblings),
      petitioned_(content_type == CONTENT_TYPE_TAG_PARENTS ? tables.petitioned_tag_parents
                                                           : tables.petitioned_tag_siblings),
      service_columns_(GetColumns(content_type, "service_tag_id", ", ")),
      where_service_ids_(GetCondition(content_type, "service_tag_id")),
      master_columns_(GetColumns(content_type, "master_tag_id", ", ")),
      where_master_ids_(GetCondition(content_type, "master_tag_id")),
      timestamp_column_(content_type == CONTENT_TYPE_TAG_PARENTS ? "parent_timestamp" : "sibling_timestamp") {}

std::optional<RepositoryTagPairs::Pair> RepositoryTagPairs::Add(const Pair& master_tag_ids, const ContentChange& change,
                                                                bool overrule) {
    Pair ids = GetServiceIds(master_tag_ids, change.timestamp);
    if (overrule) {
        SettleProposals(pending_, where_master_ids_, master_tag_ids, ids.first, 1);
        db_.Execute(fmt::format("DELETE FROM {}{};", deleted_, where_service_ids_), ids.first, ids.second);
    } else if (db_.QueryOne<int>(fmt::format("SELECT 1 FROM {}{};", deleted_, where_service_ids_), ids.first,
                                 ids.second)) {
        return std::nullopt;
    }
    db_.Execute(fmt::format("INSERT OR IGNORE INTO {} ({}, account_id, {}) VALUES (?, ?, ?, ?);", current_,
                            service_columns_, timestamp_column_),
                ids.first, ids.second, change.account_id, change.timestamp);
    return ids;
}

void RepositoryTagPairs::Pend(const Pair& master_tag_ids, int64_t account_id, int64_t reason_id) {
    auto ids = FindServiceIds(master_tag_ids);
    if (ids &&
        db_.QueryOne<int>(fmt::format("SELECT 1 FROM {}{};", current_, where_service_ids_), ids->first, ids->second)) {
        return;
    }
    db_.Execute(fmt::format("INSERT OR REPLACE INTO {} ({}, account_id, reason_id) VALUES (?, ?, ?, ?);", pending_,
                            master_columns_),
                master_tag_ids.first, master_tag_ids.second, account_id, reason_id);
}

void RepositoryTagPairs::Petition(const Pair& master_tag_ids, int64_t account_id, int64_t reason_id) {
    auto ids = FindServiceIds(master_tag_ids);
    if (!ids) return;
    db_.Execute(fmt::format("INSERT OR REPLACE INTO {} ({}, account_id, reason_id) SELECT {}, ?, ? FROM {}{};",
                            petitioned_, service_columns_, service_columns_, current_, where_service_ids_),
                account_id, reason_id, ids->first, ids->second);
}

void RepositoryTagPairs::Delete(const Pair& master_tag_ids, const ContentChange& change) {
    Pair ids = GetServiceIds(master_tag_ids, change.timestamp);
    SettleProposals(petitioned_, where_service_ids_, ids, ids.first, 1);
    bool was_current =
        db_.Execute(fmt::format("DELETE FROM {}{};", current_, where_service_ids_), ids.first, ids.second) > 0;
    // A bad tag has one deleted row. What the clients have now must reach them as deleted.
    db_.Execute(fmt::format("{}{} ({}, account_id, {}) VALUES (?, ?, ?, ?);",
                            was_current ? "INSERT OR REPLACE INTO " : "INSERT OR IGNORE INTO ", deleted_,
                            service_columns_, timestamp_column_),
                ids.first, ids.second, change.account_id, change.timestamp);
}

void RepositoryTagPairs::DenyPends(const Pair& master_tag_ids) {
    SettleProposals(pending_, where_master_ids_, master_tag_ids, tables_.FindServiceTagId(master_tag_ids.first), -1);
}

void RepositoryTagPairs::DenyPetitions(const Pair& master_tag_ids) {
    if (auto ids = FindServiceIds(master_tag_ids)) {
        SettleProposals(petitioned_, where_service_ids_, *ids, ids->first, -1);
    }
}

std::optional<RepositoryTagPairs::Pair> RepositoryTagPairs::FindServiceIds(const Pair& master_tag_ids) const {
    auto first = tables_.FindServiceTagId(master_tag_ids.first);
    auto second = tables_.FindServiceTagId(master_tag_ids.second);
    if (!first || !second) return std::nullopt;
    return Pair(*first, *second);
}

RepositoryTagPairs::Pair RepositoryTagPairs::GetServiceIds(const Pair& master_tag_ids, int64_t timestamp) {
    int64_t first = tables_.GetServiceTagId(master_tag_ids.first, timestamp);
    return {first, tables_.GetServiceTagId(master_tag_ids.second, timestamp)};
}

void RepositoryTagPairs::SettleProposals(const std::string& table, const std::string& where, const Pair& ids,
                                         std::optional<int64_t> first_service_tag_id, int64_t reward) {
    auto accounts =
        db_.QueryList<int64_t>(fmt::format("SELECT account_id FROM {}{};", table, where), ids.first, ids.second);
    if (accounts.empty()) return;
    int64_t num_files = first_service_tag_id ? mappings_.GetNumFiles(*first_service_tag_id) : 0;
    for (int64_t account_id : accounts) scores_.Reward(account_id, reward * std::max<int64_t>(num_files, 1));
    db_.Execute(fmt::format("DELETE FROM {}{};", table, where), ids.first, ids.second);
}

}  // namespace tarvel::server
