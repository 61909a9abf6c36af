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
    : content_type_(content_type),
      db_(db),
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
        if (auto replaced = FindOtherSibling(ids)) Remove(*replaced, change);
    } else if (PublishAgain(deleted_, ids, change)) {
        return std::nullopt;
    }
    db_.Execute(fmt::format("INSERT OR IGNORE INTO {} ({}, account_id, {}) VALUES (?, ?, ?, ?);", current_,
                            service_columns_, timestamp_column_),
                ids.first, ids.second, change.account_id, change.timestamp);
    return ids;
}

bool RepositoryTagPairs::WouldReplace(const Pair& master_tag_ids) const {
    auto first = tables_.FindServiceTagId(master_tag_ids.first);
    return first && FindOtherSibling({*first, tables_.FindServiceTagId(master_tag_ids.second).value_or(0)});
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
    Remove(GetServiceIds(master_tag_ids, change.timestamp), change);
}

void RepositoryTagPairs::Remove(const Pair& ids, const ContentChange& change) {
    SettleProposals(petitioned_, where_service_ids_, ids, ids.first, 1);
    db_.Execute(fmt::format("DELETE FROM {}{};", current_, where_service_ids_), ids.first, ids.second);
    db_.Execute(fmt::format("INSERT OR REPLACE INTO {} ({}, account_id, {}) VALUES (?, ?, ?, ?);", deleted_,
                            service_columns_, timestamp_column_),
                ids.first, ids.second, change.account_id, change.timestamp);
}

void RepositoryTagPairs::DenyPends(const Pair& master_tag_ids, const ContentChange& change) {
    if (!SettleProposals(pending_, where_master_ids_, master_tag_ids, tables_.FindServiceTagId(master_tag_ids.first),
                         -1)) {
        return;
    }
    const Pair ids = GetServiceIds(master_tag_ids, change.timestamp);
    if (PublishAgain(current_, ids, change)) return;
    Remove(ids, change);
    if (auto kept = FindOtherSibling(ids)) PublishAgain(current_, *kept, change);
}

void RepositoryTagPairs::DenyPetitions(const Pair& master_tag_ids, const ContentChange& change) {
    auto ids = FindServiceIds(master_tag_ids);
    if (ids && SettleProposals(petitioned_, where_service_ids_, *ids, ids->first, -1)) {
        PublishAgain(current_, *ids, change);
    }
}

bool RepositoryTagPairs::PublishAgain(const std::string& table, const Pair& ids, const ContentChange& change) {
    return db_.Execute(fmt::format("UPDATE {} SET {} = ?{};", table, timestamp_column_, where_service_ids_),
                       change.timestamp, ids.first, ids.second) > 0;
}

std::optional<RepositoryTagPairs::Pair> RepositoryTagPairs::FindOtherSibling(const Pair& ids) const {
    if (content_type_ != CONTENT_TYPE_TAG_SIBLINGS) return std::nullopt;
    const auto good = db_.QueryOne<int64_t>(
        fmt::format("SELECT good_service_tag_id FROM {} WHERE bad_service_tag_id = ? AND good_service_tag_id != ?;",
                    current_),
        ids.first, ids.second);
    return good ? std::optional(Pair(ids.first, *good)) : std::nullopt;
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

bool RepositoryTagPairs::SettleProposals(const std::string& table, const std::string& where, const Pair& ids,
                                         std::optional<int64_t> first_service_tag_id, int64_t reward) {
    auto accounts =
        db_.QueryList<int64_t>(fmt::format("SELECT account_id FROM {}{};", table, where), ids.first, ids.second);
    if (accounts.empty()) return false;
    int64_t num_files = first_service_tag_id ? mappings_.GetNumFiles(*first_service_tag_id) : 0;
    for (int64_t account_id : accounts) scores_.Reward(account_id, reward * std::max<int64_t>(num_files, 1));
    db_.Execute(fmt::format("DELETE FROM {}{};", table, where), ids.first, ids.second);
    return true;
}

}  // namespace tarvel::server
