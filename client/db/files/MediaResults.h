#pragma once

#include <map>
#include <memory>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/files/FileInbox.h"
#include "client/media/results/MediaResultCache.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// Builds the records of files: what a file is, its tags, places, ratings and views. Owned by the database and used on
// its thread.
//
// A file that somebody holds a record of gets that one. Whoever changes what a file is (not its tags, places or
// ratings, whose updates are published) says so to Forget.
class MediaResults : FamilyTools {
public:
    MediaResults(const FamilyTools& tools, FileInbox& inbox) : FamilyTools(tools), inbox_(inbox) {}

    void ServeActions(ActionHandlers& actions);
    void ForgetOfFailedJob();  // its ids may be given out again for other files
    // Call after a lost transaction: SQLite may reuse its hash ids, so a cached MediaResult is dropped when its id
    // turns out to belong to another hash.
    void VerifyCachedIds() { verifies_cached_ids_ = true; }

    // Returns the cached media results first, then the newly built ones. Unknown ids are omitted.
    std::vector<MediaResultPtr> Get(const std::vector<HashId>& hash_ids);
    void Forget(HashId hash_id) { cache_->DropMediaResult(hash_id); }
    void ForgetThoseOfOtherFiles(const std::vector<HashId>& hash_ids);  // which had the ids before

    MediaResultCache& GetCache() { return *cache_; }

private:
    struct Files;

    std::vector<MediaResultPtr> GetByHashes(const std::vector<Hash>& hashes, bool sorted);
    std::map<HashId, TagsManager::Ptr> GetTagsManagers(const std::vector<HashId>& hash_ids);

    std::vector<MediaResultPtr> Build(const std::vector<HashId>& hash_ids);
    void ReadInfo(Files& files);
    void ReadLocations(Files& files);
    void ReadCurrentFiles(Files& files);
    void ReadTags(Files& files);

    FileInbox& inbox_;
    const std::shared_ptr<MediaResultCache> cache_ = std::make_shared<MediaResultCache>();
    std::vector<HashId> built_by_this_job_;
    bool verifies_cached_ids_ = false;
};

}  // namespace tarvel::client
