#pragma once

#include <array>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

#include "foundation/base/model/Enumerations.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::repository {

// One update file of a repository that tells what was added and deleted in a period. Files and tags stand as the
// service's own ids, which its definitions updates explain. Has no lock.
class ContentUpdate : public Serialisable<ContentUpdate, SERIALISABLE_TYPE_CONTENT_UPDATE, 1> {
public:
    using HashId = int64_t;
    using TagId = int64_t;
    struct FileRow {
        HashId hash_id = 0;
        int64_t size = 0;
        Mime mime = APPLICATION_UNKNOWN;
        int64_t timestamp = 0;
        std::optional<int64_t> width = {};
        std::optional<int64_t> height = {};
        std::optional<int64_t> duration = {};
        std::optional<int64_t> num_frames = {};
        std::optional<int64_t> num_words = {};

        bool operator==(const FileRow&) const = default;
        JsonValue ToJson() const;
        static FileRow FromJson(const JsonValue& value);
    };
    using MappingsRow = std::pair<TagId, std::vector<HashId>>;
    using TagPairRow = std::pair<TagId, TagId>;  // parents: child, parent; siblings: old, new

    struct Row {
        ContentType content_type;
        ContentUpdateAction action;  // add or delete
        std::variant<FileRow, HashId, MappingsRow, TagPairRow> data;
    };

    // Throws SerialisationException when the data does not fit the type and action.
    void AddRow(Row row);

    const std::vector<FileRow>& GetNewFiles() const { return new_files_; }
    const std::vector<HashId>& GetDeletedFiles() const { return deleted_files_; }
    const std::vector<MappingsRow>& GetNewMappings() const { return mappings_[0]; }
    const std::vector<MappingsRow>& GetDeletedMappings() const { return mappings_[1]; }
    const std::vector<TagPairRow>& GetNewTagParents() const { return tag_parents_[0]; }
    const std::vector<TagPairRow>& GetDeletedTagParents() const { return tag_parents_[1]; }
    const std::vector<TagPairRow>& GetNewTagSiblings() const { return tag_siblings_[0]; }
    const std::vector<TagPairRow>& GetDeletedTagSiblings() const { return tag_siblings_[1]; }

    size_t GetNumRows() const;  // a row of mappings counts as its number of files

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    template <class Visitor>
    static void VisitRows(auto& update, ContentType content_type, ContentUpdateAction action, Visitor&& visitor);

    std::vector<FileRow> new_files_;
    std::vector<HashId> deleted_files_;
    // Added ones, then deleted ones.
    std::array<std::vector<MappingsRow>, 2> mappings_;
    std::array<std::vector<TagPairRow>, 2> tag_parents_;
    std::array<std::vector<TagPairRow>, 2> tag_siblings_;
};

}  // namespace tarvel::repository
