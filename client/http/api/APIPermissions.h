#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/Ids.h"
#include "client/core/tags/TagFilter.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// What programs may do through the client API.
enum ClientAPIPermission : int {
    CLIENT_API_PERMISSION_ADD_URLS = 0,
    CLIENT_API_PERMISSION_ADD_FILES = 1,
    CLIENT_API_PERMISSION_ADD_TAGS = 2,
    CLIENT_API_PERMISSION_SEARCH_FILES = 3,
    CLIENT_API_PERMISSION_MANAGE_PAGES = 4,
    CLIENT_API_PERMISSION_MANAGE_COOKIES = 5,
};
inline constexpr TextLookup<ClientAPIPermission, 6> basic_permission_to_str_lookup{{{
    {CLIENT_API_PERMISSION_ADD_URLS, "add urls for processing"},
    {CLIENT_API_PERMISSION_ADD_FILES, "import files"},
    {CLIENT_API_PERMISSION_ADD_TAGS, "add tags to files"},
    {CLIENT_API_PERMISSION_SEARCH_FILES, "search for files"},
    {CLIENT_API_PERMISSION_MANAGE_PAGES, "manage pages"},
    {CLIENT_API_PERMISSION_MANAGE_COOKIES, "manage cookies"},
}}};

// What the holder of one access key may do. A filter of tags can limit what they search for; they then see only the
// files of their own last search, which is remembered here. The threads that answer requests share it with whoever
// edits it.
class APIPermissions : public SerialisableNamed<APIPermissions, SERIALISABLE_TYPE_CLIENT_API_PERMISSIONS, 1> {
public:
    using BasicPermissions = std::set<ClientAPIPermission>;

    static constexpr int64_t SEARCH_RESULTS_CACHE_TIMEOUT = 4 * 3600;  // seconds since they were last used

    explicit APIPermissions(std::string name = "new api permissions", Bytes access_key = GenerateKey(),
                            BasicPermissions basic_permissions = {}, TagFilter search_tag_filter = {});

    std::string GetName() const override;
    void SetName(std::string name) override;
    Bytes GetAccessKey() const;
    void GenerateNewAccessKey();
    BasicPermissions GetBasicPermissions() const;
    bool HasPermission(ClientAPIPermission permission) const;
    TagFilter GetSearchTagFilter() const;
    void SetSearchTagFilter(const TagFilter& filter);

    // ---- checks. They throw InsufficientCredentialsException with a text for the caller

    void CheckPermission(ClientAPIPermission permission) const;
    void CheckCanSearchTags(const std::set<std::string>& tags) const;  // passes if one of them passes the filter
    void CheckCanSeeAllFiles() const;
    // Also throws BadRequestException when the caller's last search has expired.
    void CheckPermissionToSeeFiles(const std::vector<HashId>& hash_ids);

    void SetLastSearchResults(const std::vector<HashId>& hash_ids);
    void MaintainMemory();  // forgets them when they are too old

    // ---- texts for the user

    std::string GetBasicPermissionsString() const;
    std::string GetAdvancedPermissionsString() const;
    std::string ToHumanString() const;

    JsonValue GetSerialisableTuple() const override;

protected:
    JsonValue GetSerialisableInfo() const override REQUIRES(lock_);
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    bool MaySearch() const REQUIRES(lock_) { return basic_permissions_.contains(CLIENT_API_PERMISSION_SEARCH_FILES); }

    mutable Mutex lock_;  // also guards the inherited name
    Bytes access_key_ GUARDED_BY(lock_);
    BasicPermissions basic_permissions_ GUARDED_BY(lock_);
    TagFilter search_tag_filter_ GUARDED_BY(lock_);
    std::optional<std::vector<HashId>> last_search_results_ GUARDED_BY(lock_);  // sorted
    int64_t search_results_timeout_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client
