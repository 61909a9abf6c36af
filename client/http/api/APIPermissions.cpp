#include "client/http/api/APIPermissions.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

APIPermissions::APIPermissions(std::string name, Bytes access_key, BasicPermissions basic_permissions,
                               TagFilter search_tag_filter)
    : Serialisable(std::move(name)),
      access_key_(std::move(access_key)),
      basic_permissions_(basic_permissions),
      search_tag_filter_(search_tag_filter) {}

// ---- what is allowed

std::string APIPermissions::GetName() const {
    Lock lock(lock_);
    return name_;
}

void APIPermissions::SetName(std::string name) {
    Lock lock(lock_);
    name_ = std::move(name);
}

Bytes APIPermissions::GetAccessKey() const {
    Lock lock(lock_);
    return access_key_;
}

void APIPermissions::GenerateNewAccessKey() {
    Lock lock(lock_);
    access_key_ = GenerateKey();
}

APIPermissions::BasicPermissions APIPermissions::GetBasicPermissions() const {
    Lock lock(lock_);
    return basic_permissions_;
}

bool APIPermissions::HasPermission(ClientAPIPermission permission) const {
    Lock lock(lock_);
    return basic_permissions_.contains(permission);
}

TagFilter APIPermissions::GetSearchTagFilter() const {
    Lock lock(lock_);
    return search_tag_filter_;
}

void APIPermissions::SetSearchTagFilter(const TagFilter& filter) {
    Lock lock(lock_);
    search_tag_filter_ = filter;
}

// ---- checks

void APIPermissions::CheckPermission(ClientAPIPermission permission) const {
    if (HasPermission(permission)) return;
    throw InsufficientCredentialsException(std::string("You do not have permission to: ") +
                                           basic_permission_to_str_lookup[permission]);
}

void APIPermissions::CheckCanSearchTags(const std::set<std::string>& tags) const {
    Lock lock(lock_);
    if (search_tag_filter_.AllowsEverything() || !search_tag_filter_.Filter(tags).empty()) return;
    throw InsufficientCredentialsException(
        "You do not have permission to do this search. Your tag search permissions are: " +
        search_tag_filter_.ToPermittedString());
}

void APIPermissions::CheckCanSeeAllFiles() const {
    Lock lock(lock_);
    if (MaySearch() && search_tag_filter_.AllowsEverything()) return;
    throw InsufficientCredentialsException("You do not have permission to see all files, so you cannot do this.");
}

void APIPermissions::CheckPermissionToSeeFiles(const std::vector<HashId>& hash_ids) {
    Lock lock(lock_);
    if (search_tag_filter_.AllowsEverything()) return;
    if (!last_search_results_) {
        throw BadRequestException(
            "It looks like those search results are no longer available--please run the search again!");
    }
    auto num_allowed = std::ranges::count_if(
        hash_ids, [&results = *last_search_results_](HashId id) { return std::ranges::binary_search(results, id); });
    auto num_asked = std::ssize(hash_ids);
    if (num_allowed < num_asked) {
        throw InsufficientCredentialsException(
            fmt::format("You do not seem to have access to all those files! You asked to see {} files, but you were "
                        "only authorised to see {} of them!",
                        ToHumanInt(num_asked), ToHumanInt(num_allowed)));
    }
    search_results_timeout_ = GetNow() + SEARCH_RESULTS_CACHE_TIMEOUT;
}

void APIPermissions::SetLastSearchResults(const std::vector<HashId>& hash_ids) {
    Lock lock(lock_);
    if (search_tag_filter_.AllowsEverything()) return;
    last_search_results_ = hash_ids;
    std::ranges::sort(*last_search_results_);
    search_results_timeout_ = GetNow() + SEARCH_RESULTS_CACHE_TIMEOUT;
}

void APIPermissions::MaintainMemory() {
    Lock lock(lock_);
    if (last_search_results_ && TimeHasPassed(search_results_timeout_)) last_search_results_.reset();
}

// ---- texts

std::string APIPermissions::GetBasicPermissionsString() const {
    std::set<std::string> labels;
    for (ClientAPIPermission permission : GetBasicPermissions()) {
        labels.insert(basic_permission_to_str_lookup[permission]);
    }
    return JoinTexts(labels, ", ");
}

std::string APIPermissions::GetAdvancedPermissionsString() const {
    Lock lock(lock_);
    return MaySearch() ? "Can search: " + search_tag_filter_.ToPermittedString() : "";
}

std::string APIPermissions::ToHumanString() const {
    std::string text = fmt::format("API Permissions ({}): ", GetName());
    std::string basic = GetBasicPermissionsString();
    if (basic.empty()) return text + "does not have permission to do anything";
    std::string advanced = GetAdvancedPermissionsString();
    return text + basic + (advanced.empty() ? "" : ": " + advanced);
}

// ---- the stored form

JsonValue APIPermissions::GetSerialisableTuple() const {
    Lock lock(lock_);
    return SerialisableBaseNamed::GetSerialisableTuple();
}

JsonValue APIPermissions::GetSerialisableInfo() const {
    return ToJsonList(access_key_, basic_permissions_, search_tag_filter_.GetSerialisableTuple());
}

void APIPermissions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::shared_ptr<TagFilter> filter;
    Lock lock(lock_);
    ReadJsonList(info, access_key_, basic_permissions_, filter);
    search_tag_filter_ = *filter;
}

}  // namespace tarvel::client
