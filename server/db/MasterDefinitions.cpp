#include "server/db/MasterDefinitions.h"

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::server {

void MasterDefinitions::CreateTables() {
    db_.Execute("CREATE TABLE external_master.hashes (master_hash_id INTEGER PRIMARY KEY, hash BLOB_BYTES UNIQUE);");
    db_.Execute("CREATE TABLE external_master.tags (master_tag_id INTEGER PRIMARY KEY, tag TEXT UNIQUE);");
    db_.Execute("CREATE TABLE reasons (reason_id INTEGER PRIMARY KEY, reason TEXT);");
    CreateIndex(db_, "reasons", {"reason"}, true);
}

std::optional<int64_t> MasterDefinitions::FindMasterHashId(const Hash& hash) {
    return db_.QueryOne<int64_t>("SELECT master_hash_id FROM hashes WHERE hash = ?;", hash);
}

int64_t MasterDefinitions::GetMasterHashId(const Hash& hash) {
    if (auto id = FindMasterHashId(hash)) return *id;
    return *db_.Insert("INSERT INTO hashes (hash) VALUES (?);", hash);
}

int64_t MasterDefinitions::GetMasterTagId(const std::string& tag) {
    std::string clean = CleanTag(tag);
    CheckTagNotEmpty(clean);
    if (auto id = db_.QueryOne<int64_t>("SELECT master_tag_id FROM tags WHERE tag = ?;", clean)) return *id;
    return *db_.Insert("INSERT INTO tags (tag) VALUES (?);", clean);
}

int64_t MasterDefinitions::GetReasonId(const std::string& text) {
    constexpr size_t MAX_LENGTH = 4000;
    const std::string reason(CutToCodePoints(text, MAX_LENGTH));
    if (auto id = db_.QueryOne<int64_t>("SELECT reason_id FROM reasons WHERE reason = ?;", reason)) return *id;
    return *db_.Insert("INSERT INTO reasons (reason) VALUES (?);", reason);
}

Hash MasterDefinitions::GetHash(int64_t master_hash_id) {
    auto hash = db_.QueryOne<Hash>("SELECT hash FROM hashes WHERE master_hash_id = ?;", master_hash_id);
    if (!hash) throw DataMissing("File hash error in database");
    return *hash;
}

std::string MasterDefinitions::GetTag(int64_t master_tag_id) {
    auto tag = db_.QueryOne<std::string>("SELECT tag FROM tags WHERE master_tag_id = ?;", master_tag_id);
    if (!tag) throw DataMissing("Tag error in database");
    return *tag;
}

std::string MasterDefinitions::GetReason(int64_t reason_id) {
    auto reason = db_.QueryOne<std::string>("SELECT reason FROM reasons WHERE reason_id = ?;", reason_id);
    if (!reason) throw DataMissing("Reason error in database");
    return *reason;
}

}  // namespace tarvel::server
