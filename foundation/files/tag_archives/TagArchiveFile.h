#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/runtime/database/Sqlite.h"

namespace tarvel {

// A cursor over the rows of an archive. It keeps no statement open between calls, so the archive may be changed
// meanwhile. Must not outlive the archive.
template <class Row>
class ArchiveRows {
public:
    using Reader = std::function<std::vector<Row>(int64_t& last_id, size_t n)>;

    explicit ArchiveRows(Reader reader) : reader_(std::move(reader)) {}

    std::vector<Row> Pull(size_t n) { return reader_(last_id_, n); }  // the next n rows at most; empty at the end

private:
    Reader reader_;
    int64_t last_id_ = std::numeric_limits<int64_t>::min();
};

// What tag archives and tag pair archives have in common: a SQLite file that other programs make and read, too, with a
// table of tags. For one thread at a time. Every operation is committed at once, except during a big job.
class TagArchiveFile {
public:
    TagArchiveFile(const TagArchiveFile&) = delete;
    TagArchiveFile& operator=(const TagArchiveFile&) = delete;

    std::string GetName() const;  // the file's name up to its first "."

    // Call these around a large series of writes. Uncommitted changes are lost when the archive closes.
    void BeginBigJob();
    void CommitBigJob();
    void Optimise();  // makes the file small and quick; not inside a big job

protected:
    // Opens the file, or makes it with the given statements. Throws when it is something else than an archive that has
    // the given table.
    TagArchiveFile(const std::string& path, std::string_view table, std::initializer_list<std::string_view> creation);
    ~TagArchiveFile() = default;

    // Runs the work in a transaction, which is rolled back when it throws. Inside a big job it uses that job's
    // transaction instead: a savepoint for each small piece of work would make the job three times as slow.
    void Atomically(const std::function<void()>& work);

    std::optional<int64_t> FindTag(std::string_view tag);

    Sqlite db_;

private:
    std::string path_;
};

}  // namespace tarvel
