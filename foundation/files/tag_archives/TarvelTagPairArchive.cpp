#include "foundation/files/tag_archives/TarvelTagPairArchive.h"

namespace tarvel {

TarvelTagPairArchive::TarvelTagPairArchive(const std::string& path)
    : TagArchiveFile(
          path, "pairs",
          {
              "CREATE TABLE pair_type ( pair_type INTEGER );",
              "CREATE TABLE pairs ( tag_id_1 INTEGER, tag_id_2 INTEGER, PRIMARY KEY ( tag_id_1, tag_id_2 ) );",
              "CREATE TABLE tags ( tag_id INTEGER PRIMARY KEY, tag TEXT );",
              "CREATE UNIQUE INDEX tags_tag_index ON tags ( tag );",
          }) {
    auto type = db_.QueryOne<TagPairType>("SELECT pair_type FROM pair_type;");
    if (type == TAG_PAIR_TYPE_SIBLINGS || type == TAG_PAIR_TYPE_PARENTS) pair_type_ = type;
}

void TarvelTagPairArchive::AddPairs(const std::vector<Pair>& pairs) {
    if (!pair_type_) {
        throw TarvelException("Please set the pair type first before you start populating the database!");
    }
    Atomically([&] {
        for (const auto& [tag_1, tag_2] : pairs) {
            int64_t tag_id_1 = FindOrAddTag(tag_1);
            int64_t tag_id_2 = FindOrAddTag(tag_2);
            db_.Execute("INSERT OR IGNORE INTO pairs ( tag_id_1, tag_id_2 ) VALUES ( ?, ? );", tag_id_1, tag_id_2);
        }
    });
}

void TarvelTagPairArchive::DeletePairs(const std::vector<Pair>& pairs) {
    Atomically([&] {
        db_.ExecuteMany(
            "DELETE FROM pairs WHERE tag_id_1 = (SELECT tag_id FROM tags WHERE tag = ?) AND tag_id_2 = (SELECT tag_id "
            "FROM tags WHERE tag = ?);",
            pairs);
    });
}

bool TarvelTagPairArchive::HasPair(std::string_view tag_1, std::string_view tag_2) {
    std::optional<int64_t> tag_id_1 = FindTag(tag_1), tag_id_2 = FindTag(tag_2);
    return tag_id_1 && tag_id_2 &&
           db_.QueryOne<int64_t>("SELECT 1 FROM pairs WHERE tag_id_1 = ? AND tag_id_2 = ?;", *tag_id_1, *tag_id_2);
}

ArchiveRows<TarvelTagPairArchive::Pair> TarvelTagPairArchive::IteratePairs() {
    return ArchiveRows<Pair>([this](int64_t& last_id, size_t n) {
        std::vector<Pair> pairs;
        for (auto&& [row_id, tag_1, tag_2] : db_.Query<int64_t, std::string, std::string>(
                 "SELECT pairs.rowid, tags_1.tag, tags_2.tag FROM pairs CROSS JOIN tags AS tags_1 ON tags_1.tag_id = "
                 "tag_id_1 CROSS JOIN tags AS tags_2 ON tags_2.tag_id = tag_id_2 WHERE pairs.rowid > ? ORDER BY "
                 "pairs.rowid LIMIT ?;",
                 last_id, n)) {
            last_id = row_id;
            pairs.emplace_back(std::move(tag_1), std::move(tag_2));
        }
        return pairs;
    });
}

void TarvelTagPairArchive::SetPairType(TagPairType type) {
    Atomically([&] {
        db_.Execute("DELETE FROM pair_type;");
        db_.Execute("INSERT INTO pair_type ( pair_type ) VALUES ( ? );", type);
    });
    pair_type_ = type;
}

int64_t TarvelTagPairArchive::FindOrAddTag(const std::string& tag) {
    if (std::optional<int64_t> tag_id = FindTag(tag)) return *tag_id;
    return db_.Insert("INSERT INTO tags ( tag ) VALUES ( ? );", tag).value();
}

}  // namespace tarvel
