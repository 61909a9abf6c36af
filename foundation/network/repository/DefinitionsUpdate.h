#pragma once

#include <map>
#include <string>
#include <variant>

#include "foundation/base/model/Enumerations.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::repository {

// One update file of a repository that tells which hashes and tags the service's own ids stand for. Content updates
// name everything by these ids. Has no lock.
class DefinitionsUpdate : public Serialisable<DefinitionsUpdate, SERIALISABLE_TYPE_DEFINITIONS_UPDATE, 1> {
public:
    struct Row {
        int64_t id = 0;
        std::variant<Hash, std::string> value;  // a hash or a tag
    };

    void AddRow(Row row);

    const std::map<int64_t, Hash>& GetHashIdsToHashes() const { return hash_ids_to_hashes_; }
    const std::map<int64_t, std::string>& GetTagIdsToTags() const { return tag_ids_to_tags_; }
    size_t GetNumRows() const { return hash_ids_to_hashes_.size() + tag_ids_to_tags_.size(); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::map<int64_t, Hash> hash_ids_to_hashes_;
    std::map<int64_t, std::string> tag_ids_to_tags_;
};

}  // namespace tarvel::repository
