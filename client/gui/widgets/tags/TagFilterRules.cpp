#include "client/gui/widgets/tags/TagFilterRules.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

bool IsGlobalSlice(std::string_view slice) {
    return slice.empty() || slice == ":";
}

}  // namespace

std::optional<std::string> CleanTagSlice(std::string_view text) {
    text = Trim(text);
    if (IsGlobalSlice(text)) return std::string(text);
    const bool is_namespace = text.find(':') == text.size() - 1;
    if (is_namespace) text.remove_suffix(1);
    const std::string clean = CleanTag(text);
    if (IsGlobalSlice(clean)) return std::nullopt;
    return is_namespace ? clean + ':' : clean;
}

TagFilterRules::TagFilterRules(const TagFilter& filter) {
    for (const auto& [slice, rule] : filter.GetTagSlicesToRules())
        (rule == FILTER_BLACKLIST ? blacklist_ : whitelist_).insert(slice);
}

TagFilter TagFilterRules::ToFilter() const {
    TagFilter::Rules rules;
    for (const std::string& slice : blacklist_) rules[slice] = FILTER_BLACKLIST;
    for (const std::string& slice : whitelist_) rules[slice] = FILTER_WHITELIST;
    return TagFilter(std::move(rules));
}

bool TagFilterRules::IsBlocked(const std::string& slice) const {
    if (blacklist_.contains(slice)) return true;
    if (IsGlobalSlice(slice)) return false;
    const std::string tag_namespace = SplitTag(slice).first;
    if (tag_namespace.empty()) return blacklist_.contains("");
    return blacklist_.contains(":") || blacklist_.contains(tag_namespace + ':');
}

bool TagFilterRules::IsSimpleWhitelist() const {
    return std::ranges::all_of(blacklist_, IsGlobalSlice);
}

TagFilterRules::Slices TagFilterRules::GetSimpleWhitelist() const {
    Slices slices = whitelist_;
    for (const char* slice : {"", ":"}) {
        if (!IsBlocked(slice)) slices.insert(slice);
    }
    return slices;
}

std::optional<std::string> TagFilterRules::ToggleInBlacklist(const std::string& slice) {
    if (blacklist_.erase(slice)) return std::nullopt;
    whitelist_.erase(slice);
    if (IsBlocked(slice))
        return fmt::format("{} is already blocked by a broader rule!", ConvertTagSliceToString(slice));
    blacklist_.insert(slice);
    return std::nullopt;
}

std::optional<std::string> TagFilterRules::ToggleInWhitelist(const std::string& slice) {
    if (whitelist_.erase(slice)) return std::nullopt;
    blacklist_.erase(slice);
    if (IsBlocked(slice)) {
        whitelist_.insert(slice);
    } else if (!IsGlobalSlice(slice)) {
        return fmt::format("{} is already permitted by a broader rule!", ConvertTagSliceToString(slice));
    }
    return std::nullopt;
}

std::optional<std::string> TagFilterRules::ToggleInSimpleWhitelist(const std::string& slice) {
    return IsGlobalSlice(slice) && !IsBlocked(slice) ? ToggleInBlacklist(slice) : ToggleInWhitelist(slice);
}

void TagFilterRules::BlockEverything() {
    blacklist_ = {"", ":"};
    std::erase_if(whitelist_, IsGlobalSlice);
}

}  // namespace tarvel::client
