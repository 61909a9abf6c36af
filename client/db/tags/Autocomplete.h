#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/tags/TagPairs.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/search/Predicate.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// Finds tags by what somebody types, with the number of files that have each. Owned by the database and used on its
// thread. It reads counts only, never the mappings themselves, except for IPFS services, which have no counts.
class Autocomplete : FamilyTools {
public:
    Autocomplete(const FamilyTools& tools, TagPairs& tag_pairs) : FamilyTools(tools), tag_pairs_(tag_pairs) {}

    void ServeActions(ActionHandlers& actions);

    // Returns an empty list if the job is cancelled. The search text comes from ConvertEntryTextToSearchText.
    Predicates Find(const AutocompleteQuery& query);

    // Those of the tags that some file has on the service.
    std::set<std::string> FilterExistingTags(const ServiceKey& tag_service_key, const std::set<std::string>& tags);

private:
    struct Counts {
        int64_t current = 0;
        int64_t pending = 0;
    };

    std::vector<TagId> FindTagIds(const std::string& search_text);
    std::vector<TagId> FindExactTagIds(const std::set<std::string>& tags);
    void AddSiblings(std::vector<TagId>& tag_ids, const ServiceKey& tag_service_key);
    std::vector<std::pair<TagId, Counts>> GetCounts(ServiceId tag_service_id, const ServiceKey& file_service_key,
                                                    const std::vector<TagId>& tag_ids);

    TagPairs& tag_pairs_;
};

}  // namespace tarvel::client
