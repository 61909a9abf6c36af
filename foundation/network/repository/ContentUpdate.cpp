#include "foundation/network/repository/ContentUpdate.h"

namespace tarvel::repository {

namespace {

constexpr std::array CONTENT_TYPES = {CONTENT_TYPE_FILES, CONTENT_TYPE_MAPPINGS, CONTENT_TYPE_TAG_PARENTS,
                                      CONTENT_TYPE_TAG_SIBLINGS};
constexpr std::array ACTIONS = {CONTENT_UPDATE_ADD, CONTENT_UPDATE_DELETE};

}  // namespace

JsonValue ContentUpdate::FileRow::ToJson() const {
    return ToJsonList(hash_id, size, mime, timestamp, width, height, duration, num_frames, num_words);
}

ContentUpdate::FileRow ContentUpdate::FileRow::FromJson(const JsonValue& value) {
    FileRow row;
    ReadJsonList(value, row.hash_id, row.size, row.mime, row.timestamp, row.width, row.height, row.duration,
                 row.num_frames, row.num_words);
    return row;
}

// Calls the visitor with the list that holds the rows of a type and action.
template <class Visitor>
void ContentUpdate::VisitRows(auto& update, ContentType content_type, ContentUpdateAction action, Visitor&& visitor) {
    if (action == CONTENT_UPDATE_ADD || action == CONTENT_UPDATE_DELETE) {
        size_t i = action == CONTENT_UPDATE_ADD ? 0 : 1;
        switch (content_type) {
            case CONTENT_TYPE_FILES:
                return i == 0 ? visitor(update.new_files_) : visitor(update.deleted_files_);
            case CONTENT_TYPE_MAPPINGS:
                return visitor(update.mappings_[i]);
            case CONTENT_TYPE_TAG_PARENTS:
                return visitor(update.tag_parents_[i]);
            case CONTENT_TYPE_TAG_SIBLINGS:
                return visitor(update.tag_siblings_[i]);
            default:
                break;
        }
    }
    throw SerialisationException("A repository's update cannot hold this kind of content!");
}

void ContentUpdate::AddRow(Row row) {
    VisitRows(*this, row.content_type, row.action, [&]<class T>(std::vector<T>& rows) {
        T* data = std::get_if<T>(&row.data);
        if (!data) throw SerialisationException("A row of a repository's update does not fit its type!");
        rows.push_back(std::move(*data));
    });
}

size_t ContentUpdate::GetNumRows() const {
    size_t num_rows = new_files_.size() + deleted_files_.size();
    for (size_t i : {0, 1}) {
        num_rows += tag_parents_[i].size() + tag_siblings_[i].size();
        for (const auto& [tag_id, hash_ids] : mappings_[i]) num_rows += hash_ids.size();
    }
    return num_rows;
}

JsonValue ContentUpdate::GetSerialisableInfo() const {
    JsonList info;
    for (ContentType content_type : CONTENT_TYPES) {
        JsonList by_action;
        for (ContentUpdateAction action : ACTIONS) {
            VisitRows(*this, content_type, action, [&](const auto& rows) {
                if (!rows.empty()) by_action.push_back(ToJsonList(action, rows));
            });
        }
        if (!by_action.empty()) {
            JsonList entry;
            entry.push_back(content_type);
            entry.push_back(std::move(by_action));
            info.push_back(std::move(entry));
        }
    }
    return info;
}

void ContentUpdate::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    for (const JsonValue& entry : AsList(info)) {
        auto content_type = FromJson<ContentType>(At(entry, 0));
        for (const JsonValue& rows_of_action : AsList(At(entry, 1))) {
            auto action = FromJson<ContentUpdateAction>(At(rows_of_action, 0));
            VisitRows(*this, content_type, action,
                      [&]<class Rows>(Rows& rows) { rows = tarvel::FromJson<Rows>(At(rows_of_action, 1)); });
        }
    }
}

}  // namespace tarvel::repository
