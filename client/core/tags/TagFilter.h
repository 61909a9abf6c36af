#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>

#include "client/core/ClientConstants.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// Rules that say which tags pass. Each holds for a slice of all tags: one tag ("creator:someone"), a namespace
// ("creator:"), all tags with a namespace (":") or all without one (""). A tag is stopped by a blacklisted slice that
// it belongs to, unless another of its slices is whitelisted. Without rules everything passes.
//
// Importers on several threads may share one.
class TagFilter : public Serialisable<TagFilter, SERIALISABLE_TYPE_TAG_FILTER, 1> {
public:
    using Rules = std::map<std::string, FilterRule, std::less<>>;

    TagFilter() = default;
    explicit TagFilter(Rules rules) : rules_(std::move(rules)) {}
    TagFilter(const TagFilter& other) : Serialisable(), rules_(other.GetTagSlicesToRules()) {}
    TagFilter& operator=(const TagFilter& other);

    void SetRule(std::string slice, FilterRule rule);
    Rules GetTagSlicesToRules() const;

    bool TagOK(std::string_view tag) const;
    std::set<std::string> Filter(const std::set<std::string>& tags) const;
    bool AllowsEverything() const;

    // The rules on one line, as what is stopped ("blacklisting on ..."), hidden ("all but ... allowed") or let through
    // ("only ...").
    std::string ToBlacklistString() const;
    std::string ToCensoredString() const;
    std::string ToPermittedString() const;

    friend bool operator==(const TagFilter& a, const TagFilter& b) {
        return a.GetTagSlicesToRules() == b.GetTagSlicesToRules();
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    bool IsOK(std::string_view tag) const REQUIRES(lock_);

    mutable Mutex lock_;
    Rules rules_ GUARDED_BY(lock_);
};

std::string ConvertTagSliceToString(std::string_view slice);  // "'creator' tags"

}  // namespace tarvel::client
