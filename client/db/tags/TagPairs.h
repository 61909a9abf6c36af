#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "client/core/db_actions/TagActions.h"
#include "client/db/common/FamilyTools.h"
#include "client/db/tags/Mappings.h"

namespace tarvel::client {

// Stores each tag service's siblings (a bad tag, and the good one that replaces it) and parents (a child tag, and the
// parent that its files get, too), and which tags are hidden. Owned by the database and used on its thread.
class TagPairs : FamilyTools {
public:
    enum Kind { SIBLINGS, PARENTS };
    using Pair = std::pair<TagId, TagId>;  // bad and good; child and parent

    TagPairs(const FamilyTools& tools, Mappings& mappings, Publisher& publisher)
        : FamilyTools(tools), mappings_(mappings), publisher_(publisher) {}

    void ServeActions(ActionHandlers& actions);
    void ForgetCached();  // after a rollback

    // A new good tag replaces the one that a bad tag had. Files with one of the new bad tags or children get all
    // parents that they lack now, except on a repository: there only the server adds them. With content updates, views
    // are told, and the user may cancel a long job in its popup, which throws CancelledException.
    void Add(Kind kind, ServiceId service_id, const std::vector<Pair>& pairs, bool make_content_updates = false);
    // Deleting a pair does not remove the parent tags that files received through it.
    void Delete(Kind kind, ServiceId service_id, const std::vector<Pair>& pairs);

    // Records a pair for upload, as pending (to add) or petitioned (to delete).
    void Propose(Kind kind, ServiceId service_id, const Pair& pair, ContentStatus status, const std::string& reason);
    // A sibling pair is identified by its bad tag alone.
    void Rescind(Kind kind, ServiceId service_id, const Pair& pair, ContentStatus status);

    // All tags that the given ones are connected to by siblings of any status on the service, or on any for the service
    // "all known tags". Without the given ones.
    std::set<TagId> GetSiblings(ServiceId service_id, const std::vector<TagId>& tag_ids);

private:
    void RescindExactly(Kind kind, ServiceId service_id, const Pair& pair, ContentStatus status);

    using Links = std::vector<Pair>;  // sorted; each pair both ways round

    const Links& GetSiblingLinks(ServiceId service_id);

    // These follow the current pairs of all services by one step: the first from a bad tag or child, the second in both
    // directions.
    std::vector<TagId> GetCurrentPartners(Kind kind, TagId first);
    std::vector<TagId> GetCurrentSiblings(TagId tag_id);
    // A tag with all its siblings, and all parents of any of them.
    struct Family {
        std::set<TagId> tags, parents;
    };
    void FillInParents(ServiceId service_id, const std::set<TagId>& tag_ids, bool make_content_updates);
    // Returns the parents that some file lacked. Reports how many of them all files have by now, and may be cancelled
    // there.
    std::vector<TagId> AddParents(ServiceId service_id, const Family& family, bool make_content_updates,
                                  const std::function<void(int64_t num_done)>& report);

    ServiceKeysToStatusesToPairs GetPairs(Kind kind, const std::optional<ServiceKey>& service_key);
    StatusesToPairs GetPairsOf(Kind kind, ServiceId service_id);

    std::vector<TagCensorshipRule> GetCensorship(const std::optional<ServiceKey>& service_key);
    void SetCensorship(const std::vector<TagCensorshipRule>& rules);

    Mappings& mappings_;
    Publisher& publisher_;
    std::map<ServiceId, Links> sibling_links_;  // those that were asked for
    std::vector<ServiceId> linked_services_;    // which there were then
    // This replaces an index on the good tag. It holds all current siblings, and possibly some stale ones.
    std::optional<std::unordered_multimap<TagId, TagId>> good_to_bad_;
};

}  // namespace tarvel::client
