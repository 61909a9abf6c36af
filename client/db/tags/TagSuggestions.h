#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/search/Predicate.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// Tags that somebody who tags a file may want next: those used last, and those that often come together with the tags
// that the file has. Owned by the database and used on its thread.
class TagSuggestions : FamilyTools {
public:
    explicit TagSuggestions(const FamilyTools& tools) : FamilyTools(tools) {}

    void ServeActions(ActionHandlers& actions);

    // Returns the newest tags first, as many as the options allow, and deletes the older ones.
    std::vector<std::string> GetRecentTags(const ServiceKey& service_key);
    void PushRecentTags(const ServiceKey& service_key, const std::optional<std::vector<std::string>>& tags);

    // Looks at as many files as the time allows, in random order. So two calls may differ.
    Predicates GetRelatedTags(const RelatedTagsQuery& query);

private:
    using IsLate = std::function<bool()>;
    std::vector<HashId> FindMostAlike(const std::string& mappings, std::vector<TagId> tag_ids,
                                      std::optional<HashId> skip, const IsLate& is_late);
};

}  // namespace tarvel::client
