#include "foundation/files/tag_archives/TarvelTagArchive.h"

#include "foundation/base/text/Tags.h"

namespace tarvel {

std::optional<HashType> hash_str_to_type_lookup(std::string_view text) {
    for (const auto& [type, name] : hash_type_to_str_lookup) {
        if (name == text) return type;
    }
    return std::nullopt;
}

TarvelTagArchive::TarvelTagArchive(const std::string& path)
    : TagArchiveFile(path, "mappings",
                     {
                         "CREATE TABLE hash_type ( hash_type INTEGER );",
                         "CREATE TABLE hashes ( hash_id INTEGER PRIMARY KEY, hash BLOB_BYTES );",
                         "CREATE UNIQUE INDEX hashes_hash_index ON hashes ( hash );",
                         "CREATE TABLE mappings ( hash_id INTEGER, tag_id INTEGER, PRIMARY KEY ( hash_id, tag_id ) );",
                         "CREATE INDEX mappings_hash_id_index ON mappings ( hash_id );",
                         "CREATE TABLE namespaces ( namespace TEXT );",
                         "CREATE TABLE tags ( tag_id INTEGER PRIMARY KEY, tag TEXT );",
                         "CREATE UNIQUE INDEX tags_tag_index ON tags ( tag );",
                     }) {
    ReadNamespaces();
}

void TarvelTagArchive::AddMapping(const Hash& hash, std::string_view tag) {
    AddMappings(hash, {std::string(tag)});
}

void TarvelTagArchive::AddMappings(const Hash& hash, const Tags& tags) {
    Change([&] { Insert(hash, tags); });
}

void TarvelTagArchive::SetMappings(const Hash& hash, const Tags& tags) {
    Change([&] {
        DeleteMappings(hash);
        Insert(hash, tags);
    });
}

void TarvelTagArchive::DeleteMapping(const Hash& hash, std::string_view tag) {
    db_.Execute(
        "DELETE FROM mappings WHERE hash_id = (SELECT hash_id FROM hashes WHERE hash = ?) AND tag_id = (SELECT tag_id "
        "FROM tags WHERE tag = ?);",
        hash, tag);
}

void TarvelTagArchive::DeleteMappings(const Hash& hash) {
    db_.Execute("DELETE FROM mappings WHERE hash_id = (SELECT hash_id FROM hashes WHERE hash = ?);", hash);
}

TarvelTagArchive::Tags TarvelTagArchive::GetMappings(const Hash& hash) {
    std::optional<int64_t> hash_id = FindHash(hash);
    return hash_id ? ReadTags(*hash_id) : Tags();
}

bool TarvelTagArchive::HasHash(const Hash& hash) {
    return FindHash(hash).has_value();
}

ArchiveRows<Hash> TarvelTagArchive::IterateHashes() {
    return ArchiveRows<Hash>([this](int64_t& last_id, size_t n) {
        std::vector<Hash> hashes;
        for (auto&& [hash_id, hash] : db_.Query<int64_t, Hash>(
                 "SELECT hash_id, hash FROM hashes WHERE hash_id > ? ORDER BY hash_id LIMIT ?;", last_id, n)) {
            last_id = hash_id;
            hashes.push_back(std::move(hash));
        }
        return hashes;
    });
}

ArchiveRows<TarvelTagArchive::HashTags> TarvelTagArchive::IterateMappings() {
    return ArchiveRows<HashTags>([this](int64_t& last_id, size_t n) {
        std::vector<HashTags> rows;
        for (auto&& [hash_id, hash] : db_.Query<int64_t, Hash>(
                 "SELECT hash_id, hash FROM hashes WHERE hash_id > ? AND EXISTS (SELECT 1 FROM mappings WHERE "
                 "mappings.hash_id = hashes.hash_id) ORDER BY hash_id LIMIT ?;",
                 last_id, n)) {
            last_id = hash_id;
            rows.emplace_back(std::move(hash), ReadTags(hash_id));
        }
        return rows;
    });
}

HashType TarvelTagArchive::GetHashType() {
    if (std::optional<HashType> type = ReadHashType()) return *type;
    std::optional<Hash> hash = db_.QueryOne<Hash>("SELECT hash FROM hashes LIMIT 1;");
    if (!hash) {
        throw TarvelException(
            "This archive has no hash type set, and as it has no files, no hash type guess can be made.");
    }
    HashType type;
    switch (hash->size()) {
        case 16:
            type = HASH_TYPE_MD5;
            break;
        case 20:
            type = HASH_TYPE_SHA1;
            break;
        case 32:
            type = HASH_TYPE_SHA256;
            break;
        case 64:
            type = HASH_TYPE_SHA512;
            break;
        default:
            throw TarvelException("This archive has no hash type set, and its hashes have an unknown length.");
    }
    try {
        SetHashType(type);
    } catch (const SqliteException&) {
        // An archive that can only be read is as good to read from.
    }
    return type;
}

void TarvelTagArchive::SetHashType(HashType type) {
    Atomically([&] {
        db_.Execute("DELETE FROM hash_type;");
        db_.Execute("INSERT INTO hash_type ( hash_type ) VALUES ( ? );", type);
    });
}

void TarvelTagArchive::DeleteNamespaces() {
    db_.Execute("DELETE FROM namespaces;");
    namespaces_ = {""};
}

void TarvelTagArchive::RebuildNamespaces(const std::set<std::string>& namespaces_to_exclude) {
    Change([&] {
        DeleteNamespaces();
        for (std::string_view tag : db_.Query<std::string_view>("SELECT tag FROM tags;")) {
            std::string tag_namespace = SplitTag(tag).first;
            if (!namespaces_to_exclude.contains(tag_namespace)) AddNamespace(tag_namespace);
        }
    });
}

std::optional<int64_t> TarvelTagArchive::FindHash(const Hash& hash) {
    return db_.QueryOne<int64_t>("SELECT hash_id FROM hashes WHERE hash = ?;", hash);
}

TarvelTagArchive::Tags TarvelTagArchive::ReadTags(int64_t hash_id) {
    return db_.QuerySet<std::string>("SELECT tag FROM mappings NATURAL JOIN tags WHERE hash_id = ?;", hash_id);
}

std::optional<HashType> TarvelTagArchive::ReadHashType() {
    auto type = db_.QueryOne<HashType>("SELECT hash_type FROM hash_type;");
    return type && hash_type_to_str_lookup.contains(*type) ? type : std::nullopt;
}

void TarvelTagArchive::ReadNamespaces() {
    namespaces_ = db_.QuerySet<std::string>("SELECT namespace FROM namespaces;");
    namespaces_.insert("");
}

void TarvelTagArchive::Change(const std::function<void()>& work) {
    try {
        Atomically(work);
    } catch (...) {
        ReadNamespaces();
        throw;
    }
}

void TarvelTagArchive::AddNamespace(const std::string& tag_namespace) {
    if (!namespaces_.insert(tag_namespace).second) return;
    db_.Execute("INSERT INTO namespaces ( namespace ) VALUES ( ? );", tag_namespace);
}

void TarvelTagArchive::Insert(const Hash& hash, const Tags& tags) {
    std::optional<int64_t> hash_id = FindHash(hash);
    if (!hash_id) hash_id = db_.Insert("INSERT INTO hashes ( hash ) VALUES ( ? );", hash);
    for (const std::string& tag : tags) {
        std::optional<int64_t> tag_id = FindTag(tag);
        if (!tag_id) {
            tag_id = db_.Insert("INSERT INTO tags ( tag ) VALUES ( ? );", tag);
            AddNamespace(SplitTag(tag).first);
        }
        db_.Execute("INSERT OR IGNORE INTO mappings ( hash_id, tag_id ) VALUES ( ?, ? );", hash_id, tag_id);
    }
}

}  // namespace tarvel
