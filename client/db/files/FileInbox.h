#pragma once

#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "client/db/common/FamilyTools.h"

namespace tarvel::client {

// The files that wait to be looked at. All others are archived. Owned by the database and used on its thread.
class FileInbox : FamilyTools {
public:
    explicit FileInbox(const FamilyTools& tools) : FamilyTools(tools) {}

    void ServeActions(ActionHandlers& actions);
    void ForgetCached() { hash_ids_.reset(); }  // after a rollback

    const std::unordered_set<HashId>& GetHashIds();  // kept in memory
    bool Contains(HashId hash_id) { return GetHashIds().contains(hash_id); }

    void ArchiveFiles(const std::vector<HashId>& hash_ids);
    void InboxFiles(const std::vector<HashId>& hash_ids);

private:
    std::vector<Hash> Filter(const std::vector<Hash>& hashes);
    // Runs the statement, which adds the files in mem.scratch_files to the inbox (sign 1) or removes them (-1).
    void Change(const std::string& statement, const std::vector<HashId>& hash_ids, int sign);

    std::optional<std::unordered_set<HashId>> hash_ids_;
};

}  // namespace tarvel::client
