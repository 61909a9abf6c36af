#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "client/core/Ids.h"
#include "client/core/options/ClientOptions.h"
#include "client/db/common/FamilyTools.h"
#include "client/db/similarity/PerceptualHashTree.h"
#include "foundation/base/Bytes.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// The perceptual hashes of files: 64 bits each, few of which differ between similar pictures. Finds the files that look
// like a given one, and records up to which distance each was searched for potential duplicates. Owned by the database
// and used on its thread.
class PerceptualHashes : FamilyTools {
public:
    PerceptualHashes(const FamilyTools& tools, Publisher& publisher)
        : FamilyTools(tools), publisher_(publisher), tree_(db_) {}

    void ServeActions(ActionHandlers& actions);
    void ForgetCached() { tree_.ForgetCached(); }  // after a rollback

    void AssociateFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes);
    void SetFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes);  // replaces those it has
    bool HasFile(HashId hash_id);  // whether the file takes part in the search for potential duplicates
    void DeleteFiles(const std::vector<HashId>& hash_ids);

    // Returns the files within the distance, including the file itself, each with its smallest distance. The result is
    // empty for a file without perceptual hashes.
    std::vector<std::pair<HashId, int>> Search(HashId hash_id, int max_distance);

    // ---- the search for potential duplicates, file by file

    std::vector<HashId> GetUnsearched(int distance);  // never searched, or only at a smaller distance
    void SetSearched(HashId hash_id, int distance);
    void ResetSearch(const std::vector<HashId>& hash_ids);  // they are due again
    // Returns whether idle maintenance is enabled and has enough work to do.
    bool IsMaintenanceDue();

    void Regenerate();  // rebuilds the tree from the hashes of files

private:
    void Disassociate(const std::vector<HashId>& hash_ids);
    std::map<std::optional<int>, int64_t> GetStatus();
    void MaintainTree(const JobKeyPtr& job_key, std::optional<int64_t> stop_time);

    Publisher& publisher_;
    PerceptualHashTree tree_;
};

}  // namespace tarvel::client
