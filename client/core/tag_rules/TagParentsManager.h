#pragma once

#include <atomic>
#include <memory>
#include <string_view>
#include <vector>

#include "client/core/tag_rules/DelayedRefresh.h"
#include "client/core/tag_rules/ParentMaps.h"
#include "client/core/tags/TagSet.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

class TagSiblingsManager;

// Keeps the parents of all tags in memory: a file with a tag has the tag's parents, too. Owned by the controller.
// Thread-safe; queries never wait for a refresh.
//
// While the option "apply_all_parents_to_all_services" is on, every service answers with the parents of all of them,
// unless the caller is strict about the service.
class TagParentsManager : public DelayedRefresh {
public:
    // The siblings manager must outlive this object.
    TagParentsManager(Publisher& publisher, JobSchedulers& schedulers, TagSiblingsManager& siblings);

    void SetApplyAllToAllServices(bool apply) { apply_all_to_all_services_ = apply; }  // the option, as for siblings

    // The tag's parents, each followed by its own parents, and so on; every tag once.
    std::vector<TagText> GetParents(const ServiceKey& service_key, std::string_view tag,
                                    bool service_strict = false) const;
    // The tags and all their parents.
    TagSet ExpandTags(const ServiceKey& service_key, const TagSet& tags, bool service_strict = false) const;

private:
    void Subscribe() override;
    void NotifyNewParents() { SetDirty(); }
    void DoRefresh(TarvelDB& db) override;
    std::shared_ptr<const ParentGraph> GetGraph(const ServiceKey& service_key, bool service_strict) const;

    Publisher& publisher_;
    TagSiblingsManager& siblings_;
    std::atomic<bool> apply_all_to_all_services_{false};
    Snapshot<ParentMaps> maps_{std::make_shared<ParentMaps>()};
};

}  // namespace tarvel::client
