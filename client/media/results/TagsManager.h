#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/core/tags/TagSet.h"
#include "foundation/base/Snapshot.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

class TagSiblings;

using ServiceKeysToStatusesToTags = std::map<ServiceKey, StatusesToTags>;

// The tags of one file, as they are on each tag service, and, under "all known tags", all of them together with
// siblings collapsed. Never changes: an update makes another one. The combined tags are worked out when first asked
// for, and again when the siblings have changed. Any thread may read.
class TagsManager {
public:
    // `siblings` must outlive this object. If it is null, the combined tags are plain unions.
    TagsManager(ServiceKeysToStatusesToTags tags, const TagSiblings* siblings);

    // References into this object; an absent service reads as no tags.
    const StatusesToTags& GetStatusesToTags(const ServiceKey& service_key) const;  // not for "all known tags"
    const ServiceKeysToStatusesToTags& GetServiceKeysToStatusesToTags() const { return tags_; }
    std::shared_ptr<const StatusesToTags> GetCombined() const;

    // The tags of one status, for any service or "all known tags".
    TagSet GetTags(ContentStatus status, const ServiceKey& service_key = COMBINED_TAG_SERVICE_KEY) const;
    TagSet GetCurrent(const ServiceKey& service_key = COMBINED_TAG_SERVICE_KEY) const {
        return GetTags(CONTENT_STATUS_CURRENT, service_key);
    }
    TagSet GetPending(const ServiceKey& service_key = COMBINED_TAG_SERVICE_KEY) const {
        return GetTags(CONTENT_STATUS_PENDING, service_key);
    }
    TagSet GetDeleted(const ServiceKey& service_key = COMBINED_TAG_SERVICE_KEY) const {
        return GetTags(CONTENT_STATUS_DELETED, service_key);
    }
    TagSet GetPetitioned(const ServiceKey& service_key = COMBINED_TAG_SERVICE_KEY) const {
        return GetTags(CONTENT_STATUS_PETITIONED, service_key);
    }
    TagSet GetCurrentAndPending(const ServiceKey& service_key = COMBINED_TAG_SERVICE_KEY) const;
    size_t GetNumTags(const ServiceKey& service_key, bool include_current = true, bool include_pending = false) const;
    bool HasTag(std::string_view tag) const;  // among the combined current and pending ones

    // The combined current and pending tags of the namespaces.
    TagSet GetNamespaceSlice(const std::vector<std::string>& namespaces) const;
    // For each namespace the sort keys of its subtags, sorted: a key to sort and group files by.
    std::vector<std::vector<std::string>> GetComparableNamespaceSlice(const std::vector<std::string>& namespaces) const;

    // These return the changed tags manager, or the same object if nothing changes.
    using Ptr = std::shared_ptr<const TagsManager>;
    static Ptr ProcessContentUpdate(const Ptr& tags, const ServiceKey& service_key, const ContentUpdate& update);
    static Ptr DeletePending(const Ptr& tags, const ServiceKey& service_key);
    static Ptr ResetService(const Ptr& tags, const ServiceKey& service_key);

    // The current and pending tags of several files together, by service.
    static Ptr Merge(const std::vector<Ptr>& files);

private:
    Ptr WithService(const ServiceKey& service_key, StatusesToTags tags) const;

    struct Combined {
        uint64_t siblings_generation;
        StatusesToTags tags;
    };

    const ServiceKeysToStatusesToTags tags_;
    const TagSiblings* siblings_;
    mutable Snapshot<Combined> combined_;
};

}  // namespace tarvel::client
