#include "server/db/UpdateFiles.h"

#include <fmt/format.h>

#include "foundation/files/reading/Sha256.h"
#include "foundation/network/repository/ContentUpdate.h"
#include "foundation/network/repository/DefinitionsUpdate.h"
#include "foundation/network/repository/UpdateBuilder.h"
#include "foundation/runtime/system/FileCopies.h"

namespace tarvel::server {

namespace {

using repository::ContentUpdate;
using repository::DefinitionsUpdate;

constexpr size_t MAX_DEFINITION_ROWS = 50000;
constexpr size_t MAX_CONTENT_ROWS = 250000;
constexpr size_t MAX_HASHES_IN_MAPPINGS_ROW = 25000;

// Takes the rows of one kind of update, and writes each update as soon as it is full.
template <class Update>
class UpdateWriter {
public:
    UpdateWriter(const FileStore& files, size_t max_rows, std::vector<Hash>& hashes, size_t& num_rows)
        : files_(files), builder_(max_rows), hashes_(hashes), num_rows_(num_rows) {}

    void AddRow(typename Update::Row row, size_t weight = 1) {
        builder_.AddRow(std::move(row), weight);
        Write();
    }

    void Finish() {
        builder_.Finish();
        Write();
    }

private:
    void Write() {
        for (const auto& update : builder_.GetUpdates()) {
            Bytes bytes = update->DumpToNetworkBytes();
            Hash hash = GetSHA256(bytes);
            WriteFile(files_.GetExpectedFilePath(hash), bytes);
            hashes_.push_back(hash);
            num_rows_ += update->GetNumRows();
        }
    }

    const FileStore& files_;
    UpdateBuilder<Update> builder_;
    std::vector<Hash>& hashes_;
    size_t& num_rows_;
};

class Reader {
public:
    Reader(Sqlite& db, const RepositoryTables& tables, int64_t begin, int64_t end)
        : db_(db), tables_(tables), begin_(begin), end_(end) {}

    void ReadDefinitions(UpdateWriter<DefinitionsUpdate>& writer) {
        for (auto [id, hash] : Query<int64_t, Hash>("service_hash_id, hash",
                                                    tables_.hash_id_map + " CROSS JOIN hashes USING (master_hash_id)",
                                                    "hash_id_timestamp")) {
            writer.AddRow({id, std::move(hash)});
        }
        for (auto [id, tag] : Query<int64_t, std::string>("service_tag_id, tag",
                                                          tables_.tag_id_map + " CROSS JOIN tags USING (master_tag_id)",
                                                          "tag_id_timestamp")) {
            writer.AddRow({id, std::move(tag)});
        }
        writer.Finish();
    }

    void ReadContent(UpdateWriter<ContentUpdate>& writer) {
        using Number = std::optional<int64_t>;
        for (auto [hash_id, size, mime, timestamp, width, height, duration, num_frames, num_words] :
             Query<int64_t, int64_t, Mime, int64_t, Number, Number, Number, Number, Number>(
                 "service_hash_id, size, mime, file_timestamp, width, height, duration, num_frames, num_words",
                 fmt::format("{} CROSS JOIN {} USING (service_hash_id) CROSS JOIN files_info USING (master_hash_id)",
                             tables_.current_files, tables_.hash_id_map),
                 "file_timestamp")) {
            ContentUpdate::FileRow row{hash_id, size, mime, timestamp, width, height, duration, num_frames, num_words};
            writer.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD, row});
        }
        for (int64_t hash_id : Query<int64_t>("service_hash_id", tables_.deleted_files, "file_timestamp")) {
            writer.AddRow({CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, hash_id});
        }
        ReadMappings(writer, tables_.current_mappings, CONTENT_UPDATE_ADD);
        ReadMappings(writer, tables_.deleted_mappings, CONTENT_UPDATE_DELETE);

        struct {
            const std::string& table;
            ContentType content_type;
            ContentUpdateAction action;
        } pairs[] = {
            {tables_.current_tag_parents, CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_ADD},
            {tables_.deleted_tag_parents, CONTENT_TYPE_TAG_PARENTS, CONTENT_UPDATE_DELETE},
            {tables_.current_tag_siblings, CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_ADD},
            {tables_.deleted_tag_siblings, CONTENT_TYPE_TAG_SIBLINGS, CONTENT_UPDATE_DELETE},
        };
        for (const auto& [table, content_type, action] : pairs) {
            bool parents = content_type == CONTENT_TYPE_TAG_PARENTS;
            for (auto [first, second] :
                 Query<int64_t, int64_t>(parents ? "child_service_tag_id, parent_service_tag_id"
                                                 : "bad_service_tag_id, good_service_tag_id",
                                         table, parents ? "parent_timestamp" : "sibling_timestamp")) {
                writer.AddRow({content_type, action, std::pair(first, second)});
            }
        }
        writer.Finish();
    }

private:
    template <class... Columns>
    SqliteRows<Columns...> Query(const std::string& columns, const std::string& tables, const std::string& timestamp,
                                 const std::string& order = "") {
        return db_.Query<Columns...>(
            fmt::format("SELECT {} FROM {} WHERE {} BETWEEN ? AND ?{};", columns, tables, timestamp, order), begin_,
            end_);
    }

    // One row for each tag, or several when it has too many files.
    void ReadMappings(UpdateWriter<ContentUpdate>& writer, const std::string& table, ContentUpdateAction action) {
        ContentUpdate::MappingsRow row;
        auto& [tag_id, hash_ids] = row;
        auto add = [&] {
            if (hash_ids.empty()) return;
            size_t weight = hash_ids.size();
            writer.AddRow({CONTENT_TYPE_MAPPINGS, action, std::exchange(row, {})}, weight);
        };
        // The "+" keeps SQLite from reading the whole table in the order of its key, instead of the few rows of the
        // period by their index.
        for (auto [next_tag_id, hash_id] : Query<int64_t, int64_t>("service_tag_id, service_hash_id", table,
                                                                   "mapping_timestamp", " ORDER BY +service_tag_id")) {
            if (next_tag_id != tag_id || hash_ids.size() == MAX_HASHES_IN_MAPPINGS_ROW) add();
            tag_id = next_tag_id;
            hash_ids.push_back(hash_id);
        }
        add();
    }

    Sqlite& db_;
    const RepositoryTables& tables_;
    const int64_t begin_;
    const int64_t end_;
};

}  // namespace

UpdateFiles WriteUpdateFiles(Sqlite& db, const RepositoryTables& tables, const FileStore& files, int64_t begin,
                             int64_t end) {
    UpdateFiles result;
    Reader reader(db, tables, begin, end);
    UpdateWriter<DefinitionsUpdate> definitions(files, MAX_DEFINITION_ROWS, result.hashes, result.num_definition_rows);
    reader.ReadDefinitions(definitions);
    UpdateWriter<ContentUpdate> content(files, MAX_CONTENT_ROWS, result.hashes, result.num_content_rows);
    reader.ReadContent(content);
    return result;
}

}  // namespace tarvel::server
