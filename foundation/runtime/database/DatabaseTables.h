#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <fmt/format.h>

#include "foundation/runtime/database/Sqlite.h"

namespace tarvel {

// What databases do with their tables. Names of tables and columns come from the program only.

// Makes an index unless it exists. The table's name may begin with its schema, in which the index then lives:
// "external_master.hashes" and "hash" give "external_master.hashes_hash_index".
void CreateIndex(Sqlite& db, const std::string& table, const std::vector<std::string>& columns, bool unique = false);

bool TableIsEmpty(Sqlite& db, const std::string& table);
bool TableHasAtLeastRowCount(Sqlite& db, const std::string& table, int64_t count);  // looks at no more rows than that

// A table in memory with the given integers, to join with: faster than a long list in the statement. Lives as long as
// this object.
//
//     TemporaryIntegerTable table(db, hash_ids, "hash_id");
//     db.QueryList<int64_t>("SELECT tag_id FROM " + table.name() + " CROSS JOIN mappings USING (hash_id);");
class TemporaryIntegerTable {
public:
    template <class Integers>
    TemporaryIntegerTable(Sqlite& db, const Integers& integers, const std::string& column)
        : db_(db), name_(Create(db, column)) {
        db.ExecuteMany(fmt::format("INSERT OR IGNORE INTO {} ({}) VALUES (?);", name_, column), integers);
    }
    ~TemporaryIntegerTable();
    TemporaryIntegerTable(const TemporaryIntegerTable&) = delete;
    TemporaryIntegerTable& operator=(const TemporaryIntegerTable&) = delete;

    const std::string& name() const { return name_; }

private:
    static std::string Create(Sqlite& db, const std::string& column);

    Sqlite& db_;
    const std::string name_;
};

// The ids that a statement selects, piece by piece. They are all read at the start, so the tables may change meanwhile.
//
//     for (const std::vector<int64_t>& ids : ReadLargeIdQueryInSeparateChunks(db, "SELECT hash_id FROM …;", 1024)) …
class ReadLargeIdQueryInSeparateChunks {
public:
    ReadLargeIdQueryInSeparateChunks(Sqlite& db, const std::string& select, int64_t chunk_size);
    ~ReadLargeIdQueryInSeparateChunks();
    ReadLargeIdQueryInSeparateChunks(const ReadLargeIdQueryInSeparateChunks&) = delete;
    ReadLargeIdQueryInSeparateChunks& operator=(const ReadLargeIdQueryInSeparateChunks&) = delete;

    class Iterator {
    public:
        using value_type = std::vector<int64_t>;
        using difference_type = std::ptrdiff_t;

        const std::vector<int64_t>& operator*() const { return chunks_->ids_; }
        Iterator& operator++() {
            chunks_->ReadNext();
            return *this;
        }
        void operator++(int) { ++*this; }
        bool operator==(std::default_sentinel_t) const { return chunks_->ids_.empty(); }

    private:
        friend class ReadLargeIdQueryInSeparateChunks;
        explicit Iterator(ReadLargeIdQueryInSeparateChunks* chunks) : chunks_(chunks) {}
        ReadLargeIdQueryInSeparateChunks* chunks_;
    };

    // Call once.
    Iterator begin() {
        ReadNext();
        return Iterator(this);
    }
    std::default_sentinel_t end() const { return {}; }

    int64_t size() const { return size_; }  // of all ids

private:
    void ReadNext();

    Sqlite& db_;
    const std::string name_;
    const int64_t chunk_size_;
    int64_t size_ = 0;
    int64_t done_ = 0;
    std::vector<int64_t> ids_;
};

}  // namespace tarvel
