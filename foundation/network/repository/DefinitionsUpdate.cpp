#include "foundation/network/repository/DefinitionsUpdate.h"

#include "foundation/files/reading/Sha256.h"

namespace tarvel::repository {

void DefinitionsUpdate::AddRow(Row row) {
    if (auto* hash = std::get_if<Hash>(&row.value)) {
        hash_ids_to_hashes_.insert_or_assign(hash_ids_to_hashes_.end(), row.id, std::move(*hash));
    } else {
        tag_ids_to_tags_.insert_or_assign(tag_ids_to_tags_.end(), row.id, std::move(std::get<std::string>(row.value)));
    }
}

JsonValue DefinitionsUpdate::GetSerialisableInfo() const {
    JsonList info;
    if (!hash_ids_to_hashes_.empty()) info.push_back(ToJsonList(DEFINITIONS_TYPE_HASHES, hash_ids_to_hashes_));
    if (!tag_ids_to_tags_.empty()) info.push_back(ToJsonList(DEFINITIONS_TYPE_TAGS, tag_ids_to_tags_));
    return info;
}

void DefinitionsUpdate::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    for (const JsonValue& entry : AsList(info)) {
        auto type = FromJson<DefinitionsType>(At(entry, 0));
        if (type == DEFINITIONS_TYPE_HASHES) {
            hash_ids_to_hashes_ = FromJson<std::map<int64_t, Hash>>(At(entry, 1));
            for (const auto& [id, hash] : hash_ids_to_hashes_) {
                if (hash.size() != SHA256_SIZE) throw SerialisationException("An update has a hash of no file!");
            }
        } else if (type == DEFINITIONS_TYPE_TAGS) {
            tag_ids_to_tags_ = FromJson<std::map<int64_t, std::string>>(At(entry, 1));
        }
    }
}

}  // namespace tarvel::repository
