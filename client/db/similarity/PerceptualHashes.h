#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "client/core/Ids.h"
#include "client/core/options/ClientOptions.h"
#include "client/db/common/MasterDefinitions.h"
#include "client/db/common/RunningClient.h"
#include "client/db/similarity/PerceptualHashTree.h"
#include "foundation/base/Bytes.h"
#include "foundation/runtime/database/ActionHandlers.h"

namespace tarvel::client {

// What files look like: 64-bit hashes, of which similar pictures have similar ones. Finds the files that look like a
// given one, and keeps in mind for each how far it was already searched for potential duplicates. Owned by the database
// and used on its thread.
class PerceptualHashes {
public:
    PerceptualHashes(Sqlite& db, Publisher& publisher, RunningClient& client, MasterDefinitions& definitions)
        : db_(db), publisher_(publisher), client_(client), definitions_(definitions), tree_(db) {}

    void ServeActions(ActionHandlers& actions);
    void ForgetCached() { tree_.ForgetCached(); }  // after a rollback

    void AssociateFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes);
    void SetFile(HashId hash_id, const std::vector<Bytes>& perceptual_hashes);  // instead of those it has
    bool HasFile(HashId hash_id);                                               // whether similar files are searched
    void DeleteFiles(const std::vector<HashId>& hash_ids);

    // Returns the files within the distance, including the file itself, each with its smallest distance. The result is
    // empty for a file without perceptual hashes.
    std::vector<std::pair<HashId, int>> Search(HashId hash_id, int max_distance);

    // ---- the search for potential duplicates, file by file

    std::vector<HashId> GetUnsearched(int distance);  // those not searched yet, or only nearer
    void SetSearched(HashId hash_id, int distance);
    void ResetSearch(const std::vector<HashId>& hash_ids);  // they are due again
    // Returns whether idle maintenance is enabled and has enough work to do.
    bool IsMaintenanceDue();

    void Regenerate();  // the tree, from the hashes of files

private:
    void Disassociate(const std::vector<HashId>& hash_ids);
    std::map<std::optional<int>, int64_t> GetStatus();
    void MaintainTree(const JobKeyPtr& job_key, std::optional<int64_t> stop_time);

    Sqlite& db_;
    Publisher& publisher_;
    RunningClient& client_;
    MasterDefinitions& definitions_;
    PerceptualHashTree tree_;
};

}  // namespace tarvel::client
