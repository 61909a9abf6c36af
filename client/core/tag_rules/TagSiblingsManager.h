#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "client/core/services/KnownServices.h"
#include "client/core/tag_rules/DelayedRefresh.h"
#include "client/core/tag_rules/SiblingMaps.h"
#include "client/core/tag_rules/TagSiblings.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

// Keeps the siblings of all tags in memory: which tags mean the same, and which of them is the ideal one. Owned by the
// controller. Thread-safe; queries never wait for a refresh.
//
// While the option "apply_all_siblings_to_all_services" is on, every service answers with the siblings of all of them,
// unless the caller is strict about the service.
class TagSiblingsManager : public TagSiblings, public DelayedRefresh {
public:
    // The services must outlive this object.
    TagSiblingsManager(Publisher& publisher, JobSchedulers& schedulers, const KnownServices& services);

    void SetApplyAllToAllServices(bool apply);  // the option, see ApplyOptions.h

    uint64_t GetGeneration() const override { return generation_; }
    std::string CollapseTag(const ServiceKey& service_key, std::string_view tag) const override;
    StatusesToTags CollapseStatusesToTags(const ServiceKey& service_key, const StatusesToTags& tags) const override;
    std::vector<std::string> GetAllSiblings(const ServiceKey& service_key, std::string_view tag) const override;
    // The tags that fail the test, but are siblings of one that passes it.
    std::vector<std::string> GetSiblingsOf(const ServiceKey& service_key,
                                           const std::function<bool(std::string_view tag)>& test) const;

    std::optional<std::string> GetSibling(const ServiceKey& service_key, std::string_view tag,
                                          bool service_strict = false) const;
    TagSet CollapseTags(const ServiceKey& service_key, const TagSet& tags, bool service_strict = false) const;
    std::set<TagPair> CollapsePairs(const ServiceKey& service_key, const std::set<TagPair>& pairs) const;
    // Adds the count of each tag to that of its ideal sibling.
    std::map<std::string, int64_t> CollapseTagsToCount(const ServiceKey& service_key,
                                                       const std::map<std::string, int64_t>& tags_to_count) const;

    // Returns an immutable snapshot for a series of lookups. Release it soon: the next refresh waits for that.
    std::shared_ptr<const SiblingGroups> GetGroups(const ServiceKey& service_key, bool service_strict = false) const;

private:
    void Subscribe() override;
    void NotifyNewSiblings() { SetDirty(); }
    void DoRefresh(TarvelDB& db) override;
    std::vector<const SiblingGroups*> GetForSearches(const SiblingMaps& maps, const ServiceKey& service_key) const;

    Publisher& publisher_;
    const KnownServices& services_;
    std::atomic<bool> apply_all_to_all_services_{false};
    Snapshot<SiblingMaps> maps_{std::make_shared<SiblingMaps>()};
    std::atomic<uint64_t> generation_{
        0};  // incremented after the maps have changed, so that no cache keeps old answers
};

}  // namespace tarvel::client
