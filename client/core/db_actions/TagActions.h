#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/model/Enumerations.h"

// What the database answers and changes about the rules between tags.

namespace tarvel::client {

using TagPair = std::pair<std::string, std::string>;  // bad and good tag of siblings; child and parent
using StatusesToPairs = std::map<ContentStatus, std::set<TagPair>>;
using ServiceKeysToStatusesToPairs = std::map<ServiceKey, StatusesToPairs>;

struct TagCensorshipRule {
    ServiceKey service_key;
    bool blacklist = true;
    std::set<std::string> tags;
    bool operator==(const TagCensorshipRule&) const = default;
};

namespace action {

// These return the pairs of one service or, without a key, of every service that has pairs.
inline constexpr ReadAction<ServiceKeysToStatusesToPairs(std::optional<ServiceKey>)> tag_siblings{"tag_siblings"};
inline constexpr ReadAction<ServiceKeysToStatusesToPairs(std::optional<ServiceKey>)> tag_parents{"tag_parents"};
// Returns the rule of one service (an empty blacklist when it has none) or, without a key, all rules.
inline constexpr ReadAction<std::vector<TagCensorshipRule>(std::optional<ServiceKey>)> tag_censorship{"tag_censorship"};
inline constexpr WriteAction<void(std::vector<TagCensorshipRule>)> write_tag_censorship{"tag_censorship"};

inline constexpr ReadAction<std::vector<std::string>(ServiceKey)> recent_tags{"recent_tags"};  // newest first
// Passing std::nullopt clears the service's recent tags.
inline constexpr WriteAction<void(ServiceKey, std::optional<std::vector<std::string>>)> push_recent_tags{
    "push_recent_tags"};
inline constexpr ReadAction<std::set<std::string>(ServiceKey, std::set<std::string>)> filter_existing_tags{
    "filter_existing_tags"};

}  // namespace action
}  // namespace tarvel::client
