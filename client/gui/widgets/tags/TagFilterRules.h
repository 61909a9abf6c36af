#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "client/core/tags/TagFilter.h"

namespace tarvel::client {

// What the user typed, as the slice that matches stored tags: trimmed and in lower case, with "", ":" and a trailing
// colon kept. Returns nullopt if nothing is left of it.
std::optional<std::string> CleanTagSlice(std::string_view text);

// The state of the tag filter editor, without windows: the blocked slices and the exceptions to them.
class TagFilterRules {
public:
    using Slices = std::set<std::string>;

    explicit TagFilterRules(const TagFilter& filter);
    TagFilter ToFilter() const;

    const Slices& GetBlacklist() const { return blacklist_; }
    const Slices& GetWhitelist() const { return whitelist_; }
    bool IsBlocked(const std::string& slice) const;  // by the blacklist alone

    // Whether the rules can be shown as one list of what passes, or of what does not.
    bool IsSimpleWhitelist() const;
    bool IsSimpleBlacklist() const { return whitelist_.empty(); }
    Slices GetSimpleWhitelist() const;

    // Each removes a slice that its list has and adds one that it lacks. If a broader rule makes the new one redundant,
    // it is not added, and the returned message says so.
    std::optional<std::string> ToggleInBlacklist(const std::string& slice);
    std::optional<std::string> ToggleInWhitelist(const std::string& slice);
    std::optional<std::string> ToggleInSimpleWhitelist(const std::string& slice);

    void BlockEverything();

private:
    Slices blacklist_;
    Slices whitelist_;
};

}  // namespace tarvel::client
