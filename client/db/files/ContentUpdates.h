#pragma once

#include <map>
#include <vector>

#include "client/core/Topics.h"
#include "client/db/common/FamilyTools.h"
#include "client/db/files/ServiceFiles.h"
#include "client/db/services/ServiceDirectories.h"
#include "client/db/tags/TagPairs.h"
#include "client/media/db_actions/UndoActions.h"

namespace tarvel::client {

// Applies what the user and importers change about files, tags, ratings, notes and URLs. Owned by the database and used
// on its thread.
class ContentUpdates : FamilyTools {
public:
    ContentUpdates(const FamilyTools& tools, ServiceDirectories& directories, Mappings& mappings, FileInbox& inbox,
                   ServiceFiles& files, TagPairs& tag_pairs)
        : FamilyTools(tools),
          directories_(directories),
          mappings_(mappings),
          inbox_(inbox),
          files_(files),
          tag_pairs_(tag_pairs) {}

    void ServeActions(ActionHandlers& actions);

    // Services that are not known (any more) and tags without text are skipped. The changes to mappings of one service
    // are made together, in the order that MappingsChanges describes. Once the job has succeeded, all views are told,
    // unless the caller does not want that.
    void Apply(const ContentUpdatesPtr& updates, bool do_pubsubs = true);

private:
    void ApplyUndoable(const ContentUpdatesPtr& updates, const std::shared_ptr<InverseUpdates>& inverse);
    // Takes out the files whose tags the inverse would change now, before the user's change.
    void LimitInverse(ServiceKeysToContentUpdates& inverse);
    ContentUpdate LimitInverse(ServiceId tag_service_id, const ContentUpdate& update);
    void ApplyToFileService(ServiceId service_id, const ContentUpdate& update);
    void ApplyToFiles(ServiceId service_id, const ContentUpdate& update);
    void DeleteFiles(ServiceId service_id, const ContentUpdate& update);
    void Undelete(const std::vector<HashId>& hash_ids);
    void ForgetDeletedFiles(ServiceId service_id, const std::optional<Hashes>& hashes);
    void AddViews(const ViewingStatsRow& row);
    void ApplyToURLs(const ContentUpdate& update);
    void ApplyToTagService(ServiceId service_id, const std::vector<ContentUpdate>& updates);
    void GatherMapping(ServiceId service_id, const ContentUpdate& update, MappingsChanges& changes);
    void ApplyToTagPairs(ServiceId service_id, const ContentUpdate& update);
    void AddGatheredPairs(ServiceId service_id);
    void ApplyToRatings(ServiceId service_id, const ContentUpdate& update);
    void SetNotes(const NotesRow& row);
    ContentUpdatesPtr GetWhatWasDone(const ContentUpdatesPtr& updates) const;

    // These are the topics to publish after the job, each once.
    struct News {
        bool downloads = false;
        bool pending = false;
        bool siblings = false;
        bool parents = false;
        std::map<const ContentUpdate*, Hashes> done_in_part;  // of deletions from the trash: the files that did go
    };

    ServiceDirectories& directories_;
    Mappings& mappings_;
    FileInbox& inbox_;
    ServiceFiles& files_;
    TagPairs& tag_pairs_;
    News news_;
    // Consecutive additions are batched, which is many times faster.
    TagPairs::Kind gathered_kind_ = TagPairs::SIBLINGS;
    std::vector<TagPairs::Pair> gathered_pairs_;
};

}  // namespace tarvel::client
