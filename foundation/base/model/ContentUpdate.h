#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Constants.h"

namespace tarvel::client {

struct FileInfoManager;

using Hashes = std::set<Hash>;

// The shapes that a content update's row can take; the type and action of the update say which.
struct FileRow {  // files, add
    Hash hash;
    std::shared_ptr<const FileInfoManager> file_info;
    std::optional<int64_t> timestamp;
    std::string multihash;  // IPFS services only
    friend bool operator==(const FileRow& a, const FileRow& b) {
        return a.hash == b.hash && a.timestamp == b.timestamp && a.multihash == b.multihash;
    }
};
struct DirectoryRow {  // directories: add names all three, delete only the directory
    Hashes hashes;
    std::string name;
    std::string note;
    bool operator==(const DirectoryRow&) const = default;
};
struct URLsRow {
    std::set<std::string> urls;
    Hashes hashes;
    bool operator==(const URLsRow&) const = default;
};
struct MappingRow {
    std::string tag;
    Hashes hashes;
    bool operator==(const MappingRow&) const = default;
};
struct TagPairRow {  // siblings: bad and good tag; parents: child and parent
    std::string first;
    std::string second;
    bool operator==(const TagPairRow&) const = default;
};
struct RatingRow {
    std::optional<double> rating;  // no value removes the rating
    Hashes hashes;
    bool operator==(const RatingRow&) const = default;
};
struct NotesRow {
    std::string notes;
    Hash hash;
    bool operator==(const NotesRow&) const = default;
};
struct ViewingStatsRow {
    Hash hash;
    int64_t preview_views = 0;
    double preview_viewtime = 0;
    int64_t media_views = 0;
    double media_viewtime = 0;
    bool operator==(const ViewingStatsRow&) const = default;
};
struct AdvancedRow {  // "delete_deleted" with hashes or all, "clear", "delete_for_deleted_files", ...
    std::string command;
    std::optional<Hashes> hashes;
    bool operator==(const AdvancedRow&) const = default;
};

using ContentUpdateRow = std::variant<std::monostate, Hashes, FileRow, DirectoryRow, URLsRow, MappingRow, TagPairRow,
                                      RatingRow, NotesRow, ViewingStatsRow, AdvancedRow>;

// One change to what the client knows about files, tags, ratings, URLs, notes or relations. The database applies it to
// its tables, and every view to the records that it holds. Never changed once made; not stored.
class ContentUpdate {
public:
    ContentUpdate(ContentType data_type, ContentUpdateAction action, ContentUpdateRow row,
                  std::optional<std::string> reason = std::nullopt)
        : data_type_(data_type), action_(action), row_(std::move(row)), reason_(std::move(reason)) {}

    ContentType GetDataType() const { return data_type_; }
    ContentUpdateAction GetAction() const { return action_; }
    const ContentUpdateRow& GetRow() const { return row_; }

    // The row as the shape that the caller's case expects; throws std::bad_variant_access for another one.
    template <class Row>
    const Row& GetRow() const {
        return std::get<Row>(row_);
    }

    // The files whose records this changes; none for advanced commands, directories, siblings and parents.
    Hashes GetHashes() const;
    size_t GetWeight() const { return GetHashes().size(); }
    std::string GetReason() const { return reason_.value_or("No reason given."); }
    bool IsInboxRelated() const { return action_ == CONTENT_UPDATE_ARCHIVE || action_ == CONTENT_UPDATE_INBOX; }

    // The comparison ignores the reason.
    friend bool operator==(const ContentUpdate& a, const ContentUpdate& b) {
        return a.data_type_ == b.data_type_ && a.action_ == b.action_ && a.row_ == b.row_;
    }

private:
    ContentType data_type_;
    ContentUpdateAction action_;
    ContentUpdateRow row_;
    std::optional<std::string> reason_;
};

using ServiceKeysToContentUpdates = std::map<ServiceKey, std::vector<ContentUpdate>>;

// A change to a whole service: its pending content deleted, or everything reset.
struct ServiceUpdate {
    ServiceUpdateAction action;
    std::optional<ContentType> row;
};

using ServiceKeysToServiceUpdates = std::map<ServiceKey, std::vector<ServiceUpdate>>;

}  // namespace tarvel::client

template <>
struct std::hash<tarvel::client::ContentUpdate> {
    size_t operator()(const tarvel::client::ContentUpdate& update) const noexcept;
};
