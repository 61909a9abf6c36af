#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "client/core/db_actions/TagActions.h"
#include "client/core/tags/TagSet.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class Publisher;
class SerialQueue;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

class TagSiblingsManager;

// Filters out the tags that the user has hidden on each tag service. The rules of "all known tags" hold for every
// service, in addition to its own. Owned by the controller. Thread-safe; queries never wait for a refresh.
class TagCensorshipManager : public std::enable_shared_from_this<TagCensorshipManager> {
public:
    // The siblings must outlive this object.
    TagCensorshipManager(Publisher& publisher, const TagSiblingsManager& siblings)
        : publisher_(publisher), siblings_(siblings) {}

    // Reads the rules. From the first call on they are read again at each change, and the tags of all live media
    // results are refreshed then, so the database must outlive the publisher's last message. Not for the database's
    // thread. With a queue, those later reads happen there and do not hold up the topics.
    void Refresh(TarvelDB& db, SerialQueue* queue = nullptr);
    void RefreshData();

    TagCensorshipRule GetInfo(const ServiceKey& service_key) const;  // an empty blacklist when there is none

    // A tag passes if its ideal siblings do as well, on the service and on all of them: it is shown as one of those.
    bool TagOK(const ServiceKey& service_key, std::string_view tag) const;
    TagSet FilterTags(const ServiceKey& service_key, const TagSet& tags) const;
    // Keeps the pairs of which both tags pass, whatever their siblings are.
    StatusesToPairs FilterStatusesToPairs(const ServiceKey& service_key, StatusesToPairs statuses_to_pairs) const;
    // Each service's tags by its own rules.
    void FilterServiceKeysToStatusesToTags(std::map<ServiceKey, StatusesToTags>& tags) const;

private:
    class Rules;

    Publisher& publisher_;
    const TagSiblingsManager& siblings_;
    std::atomic<TarvelDB*> db_{nullptr};
    Mutex refresh_lock_;  // one refresh at a time, so that the newest stays. The database's thread never takes it

    using ServiceKeysToRules = std::map<ServiceKey, TagCensorshipRule>;
    Snapshot<ServiceKeysToRules> rules_{std::make_shared<ServiceKeysToRules>()};
};

}  // namespace tarvel::client
