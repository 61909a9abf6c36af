#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "client/core/Ids.h"
#include "client/core/tags/TagText.h"
#include "foundation/base/Bytes.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/runtime/database/ActionHandlers.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::client {

// The ids under which the database knows hashes, tags, texts and URLs. Owned by the database and used on its thread.
//
// "Get" makes an id for what has none yet; "Find" and "Exists" only look. Everything outside the database speaks in
// hashes and texts.
class MasterDefinitions {
public:
    explicit MasterDefinitions(Sqlite& db);
    ~MasterDefinitions();

    void CreateDefaults();  // once, when the tables are made
    void ServeActions(ActionHandlers& actions);
    void ForgetCached();          // after a rollback: SQLite gives the ids of rows that are gone out again
    void FillIntegerSubtags();    // anew, after the table was lost
    void IndexSubtags();          // anew, after the full-text table was lost or damaged
    void RecoverTagsFromCache();  // those of local files that an older master file lacks, under their old ids
    // Gives each tag whose namespace or subtag is lost a stand-in, so that none takes over the text of a later tag.
    void ReplaceLostTagTexts();

    // These are the highest ids that other tables use. New ids are higher even if the master rows were lost, so that a
    // new file or tag never inherits an old one's data.
    struct UsedIds {
        HashId hash_id = 0;
        TagId tag_id = 0;
        int64_t url_id = 0;
    };
    void Reserve(const UsedIds& used) { used_ = used; }
    // Keeps the texts of the tags that local files have now in memory, where all records of files share them. Only
    // right after the files were opened: then no rollback can take one of these ids back.
    void LoadLocalTags();
    void ForgetLocalTags();  // when their table is not trusted any more

    // ---- hashes

    HashId GetHashId(const Hash& hash);
    // For a file that is being imported. If its row was lost, its other hashes tell its old id, with all its tags.
    HashId GetHashId(const FileHashes& hashes);
    std::optional<HashId> FindHashId(const Hash& hash);
    // These return unique ids in ascending order.
    template <class Hashes>
    std::vector<HashId> GetHashIds(const Hashes& hashes);
    template <class Hashes>
    std::vector<HashId> FindHashIds(const Hashes& hashes);
    // These omit unknown hashes and ids.
    std::map<HashId, Hash> FindHashIdsToHashes(const std::vector<Hash>& hashes);
    std::map<HashId, Hash> FindHashIdsToHashesByIds(const std::vector<HashId>& hash_ids);

    // An id whose row is lost (two files of the database may be from different moments after a power cut) gets a random
    // stand-in of 24 bytes, and the user is told. It is never stored: handed back in this run it means that id, so
    // that the file can be deleted, and later nothing.
    Hash GetHash(HashId hash_id);
    std::vector<Hash> GetHashes(const std::vector<HashId>& hash_ids);  // in their order

    // The column of local_hashes for "md5", "sha1" or "sha512". Throws for anything else: types come from outside.
    static const char* GetLocalHashColumn(std::string_view hash_type);
    // Accepts every hash type, including "sha256". Unknown hashes are omitted.
    std::vector<HashId> FindHashIdsByType(const std::vector<Bytes>& hashes, std::string_view hash_type);

    // ---- tags

    // Throws SizeException for a tag that comes out empty when it is cleaned.
    TagId GetTagId(std::string_view tag);
    std::optional<TagId> FindTagId(std::string_view tag);
    bool TagExists(std::string_view tag) { return FindTagId(tag).has_value(); }

    // A tag whose row is lost gets a new one, under the namespace "unknown tag".
    TagText GetTag(TagId tag_id);
    std::vector<TagText> GetTags(const std::vector<TagId>& tag_ids);  // in their order

    int64_t GetNamespaceId(std::string_view tag_namespace);
    std::optional<int64_t> FindNamespaceId(std::string_view tag_namespace);
    int64_t GetSubtagId(std::string_view subtag);
    std::optional<int64_t> FindSubtagId(std::string_view subtag);

    // ---- texts and URLs

    int64_t GetTextId(const std::string& text);
    std::string GetText(int64_t text_id);  // throws DataMissing

    int64_t GetURLId(const std::string& url);

private:
    HashId InsertHash(const Hash& hash);
    std::vector<std::pair<HashId, Hash>> SelectHashIds(const std::vector<Hash>& hashes);
    std::vector<HashId> GetHashIdsOf(std::vector<Hash> hashes, bool add_missing);
    std::vector<HashId> FillHashCache(const std::vector<HashId>& hash_ids);
    void FillTagCache(const std::vector<TagId>& tag_ids);
    void IndexSubtag(int64_t subtag_id, std::string_view subtag);
    TagText ReplaceLostTag(TagId tag_id);
    std::vector<Bytes> ConvertHashes(const std::vector<Bytes>& hashes, const std::string& given_type,
                                     const std::string& wanted_type);

    Sqlite& db_;
    UsedIds used_;
    std::map<Hash, HashId> stand_ins_;
    bool told_of_lost_hash_ = false;  // after a rescue, thousands may be lost
    std::unordered_map<HashId, Hash> hashes_;
    struct TagCache;
    const std::unique_ptr<TagCache> tags_;        // those asked for lately
    const std::unique_ptr<TagCache> local_tags_;  // as LoadLocalTags found them
};

// A subtag that is a whole number small enough to be searched as one.
inline constexpr int64_t MIN_CACHED_INTEGER = -99999999;
inline constexpr int64_t MAX_CACHED_INTEGER = 99999999;
constexpr bool CanCacheInteger(int64_t number) {
    return number >= MIN_CACHED_INTEGER && number <= MAX_CACHED_INTEGER;
}
std::optional<int64_t> GetIntegerSubtag(std::string_view subtag);

// ---- implementation

template <class Hashes>
std::vector<HashId> MasterDefinitions::GetHashIds(const Hashes& hashes) {
    return GetHashIdsOf({hashes.begin(), hashes.end()}, true);
}

template <class Hashes>
std::vector<HashId> MasterDefinitions::FindHashIds(const Hashes& hashes) {
    return GetHashIdsOf({hashes.begin(), hashes.end()}, false);
}

}  // namespace tarvel::client
