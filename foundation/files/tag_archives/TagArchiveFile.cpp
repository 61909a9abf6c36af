#include "foundation/files/tag_archives/TagArchiveFile.h"

#include <filesystem>

#include <fmt/format.h>

namespace tarvel {

TagArchiveFile::TagArchiveFile(const std::string& path, std::string_view table,
                               std::initializer_list<std::string_view> creation)
    : db_(path), path_(path) {
    if (db_.QueryOne<int64_t>("SELECT COUNT(*) FROM sqlite_master;") == 0) {
        Atomically([&] {
            for (std::string_view statement : creation) db_.Execute(statement);
        });
    } else if (db_.QueryOne<int64_t>("SELECT COUNT(*) FROM sqlite_master WHERE name IN (?, 'tags');", table) != 2) {
        throw TarvelException(fmt::format("\"{}\" is not an archive of this kind!", path));
    }
}

std::string TagArchiveFile::GetName() const {
    std::string name = std::filesystem::path(path_).filename();
    return name.substr(0, name.find('.'));
}

void TagArchiveFile::BeginBigJob() {
    db_.Execute("BEGIN IMMEDIATE;");
}

void TagArchiveFile::CommitBigJob() {
    db_.Execute("COMMIT;");
}

void TagArchiveFile::Optimise() {
    db_.Execute("VACUUM;");
    db_.Execute("ANALYZE;");
}

void TagArchiveFile::Atomically(const std::function<void()>& work) {
    if (db_.IsInTransaction()) return work();
    db_.Execute("BEGIN IMMEDIATE;");
    try {
        work();
        db_.Execute("COMMIT;");
    } catch (...) {
        // A full disk may have ended the transaction already.
        if (db_.IsInTransaction()) db_.Execute("ROLLBACK;");
        throw;
    }
}

std::optional<int64_t> TagArchiveFile::FindTag(std::string_view tag) {
    return db_.QueryOne<int64_t>("SELECT tag_id FROM tags WHERE tag = ?;", tag);
}

}  // namespace tarvel
