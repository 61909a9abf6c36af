#include "client/core/tags/TagFilter.h"

#include <algorithm>

#include <fmt/format.h>

namespace tarvel::client {

namespace {

// The rules as texts for a summary.
struct Summary {
    explicit Summary(const TagFilter::Rules& rules) {
        for (const auto& [slice, rule] : rules) {
            std::string& text = rule == FILTER_BLACKLIST ? blacklist : whitelist;
            if (!text.empty()) text += ", ";
            text += ConvertTagSliceToString(slice);
            if (rule != FILTER_BLACKLIST) continue;
            if (slice.empty()) {
                unnamespaced = true;
            } else if (slice == ":") {
                namespaced = true;
            } else {
                special = true;
            }
        }
    }
    bool StopsAll() const { return unnamespaced && namespaced && !special; }

    std::string WithExceptions(std::string text) const {
        return whitelist.empty() ? text : fmt::format("{} except {}", text, whitelist);
    }

    std::string blacklist, whitelist;
    bool unnamespaced = false, namespaced = false, special = false;  // what is blacklisted
};

}  // namespace

TagFilter& TagFilter::operator=(const TagFilter& other) {
    Rules rules = other.GetTagSlicesToRules();  // never both locks at once
    Lock lock(lock_);
    rules_ = std::move(rules);
    return *this;
}

void TagFilter::SetRule(std::string slice, FilterRule rule) {
    Lock lock(lock_);
    rules_[std::move(slice)] = rule;
}

TagFilter::Rules TagFilter::GetTagSlicesToRules() const {
    Lock lock(lock_);
    return rules_;
}

bool TagFilter::IsOK(std::string_view tag) const {
    bool blacklisted = false;
    auto is_whitelisted = [&](std::string_view slice) REQUIRES(lock_) {
        auto rule = rules_.find(slice);
        if (rule == rules_.end()) return false;
        blacklisted |= rule->second == FILTER_BLACKLIST;
        return rule->second == FILTER_WHITELIST;
    };
    size_t colon = tag.find(':');
    if (is_whitelisted(tag)) return true;
    if (colon == 0 || colon == std::string_view::npos) return is_whitelisted("") || !blacklisted;
    return is_whitelisted(tag.substr(0, colon + 1)) || is_whitelisted(":") || !blacklisted;
}

bool TagFilter::TagOK(std::string_view tag) const {
    Lock lock(lock_);
    return IsOK(tag);
}

std::set<std::string> TagFilter::Filter(const std::set<std::string>& tags) const {
    Lock lock(lock_);
    std::set<std::string> passed;
    for (const std::string& tag : tags) {
        if (IsOK(tag)) passed.insert(passed.end(), tag);
    }
    return passed;
}

bool TagFilter::AllowsEverything() const {
    Lock lock(lock_);
    return std::none_of(rules_.begin(), rules_.end(), [](const auto& rule) { return rule.second == FILTER_BLACKLIST; });
}

std::string TagFilter::ToBlacklistString() const {
    Summary summary(GetTagSlicesToRules());
    return summary.WithExceptions(summary.blacklist.empty() ? "no blacklist set"
                                  : summary.StopsAll()      ? "blacklisting on any tags"
                                                            : fmt::format("blacklisting on {}", summary.blacklist));
}

std::string TagFilter::ToCensoredString() const {
    Summary summary(GetTagSlicesToRules());
    return summary.WithExceptions(summary.blacklist.empty() ? "all tags allowed"
                                  : summary.StopsAll()      ? "no tags allowed"
                                                            : fmt::format("all but {} allowed", summary.blacklist));
}

std::string TagFilter::ToPermittedString() const {
    Summary summary(GetTagSlicesToRules());
    const std::string& whitelist = summary.whitelist;
    if (summary.blacklist.empty()) return "all tags";
    if (summary.StopsAll()) return whitelist.empty() ? "no tags" : fmt::format("only {}", whitelist);
    if (summary.special) {
        return fmt::format("all tags except {}{}", summary.blacklist,
                           whitelist.empty() ? "" : fmt::format(" (except {})", whitelist));
    }
    const std::string kept = summary.unnamespaced ? "all namespaced tags" : "all unnamespaced tags";
    return whitelist.empty() ? kept : fmt::format("{} and {}", kept, whitelist);
}

JsonValue TagFilter::GetSerialisableInfo() const {
    Rules rules = GetTagSlicesToRules();
    return ToJson(std::vector<std::pair<std::string, FilterRule>>(rules.begin(), rules.end()));
}

void TagFilter::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Rules rules;
    for (auto& [slice, rule] : FromJson<std::vector<std::pair<std::string, FilterRule>>>(info)) rules[slice] = rule;
    Lock lock(lock_);
    rules_ = std::move(rules);
}

std::string ConvertTagSliceToString(std::string_view slice) {
    if (slice.empty()) return "unnamespaced tags";
    if (slice == ":") return "namespaced tags";
    if (slice.find(':') == slice.size() - 1) return fmt::format("'{}' tags", slice.substr(0, slice.size() - 1));
    return std::string(slice);
}

}  // namespace tarvel::client
