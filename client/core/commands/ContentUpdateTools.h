#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

class KnownServices;

// The changes that give all files the tags of each service: at once on a local tag service, pending on a repository.
ServiceKeysToContentUpdates ConvertServiceKeysToTagsToServiceKeysToContentUpdates(
    const Hashes& hashes, const std::map<ServiceKey, std::set<std::string>>& service_keys_to_tags,
    const KnownServices& services);

// The action that takes this one back; no value when none does.
std::optional<ContentUpdateAction> GetInverseAction(ContentType data_type, ContentUpdateAction action);

// "my tags->add tags for 12 files", to say what can be undone.
std::string ConvertServiceKeysToContentUpdatesToPrettyString(const ServiceKeysToContentUpdates& updates,
                                                             const KnownServices& services);

}  // namespace tarvel::client
