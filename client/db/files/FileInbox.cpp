#include "client/db/files/FileInbox.h"

#include "client/db/common/ScratchFiles.h"
#include "client/media/db_actions/FileActions.h"

namespace tarvel::client {

void FileInbox::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::in_inbox, &FileInbox::Filter, this);
}

const std::unordered_set<HashId>& FileInbox::GetHashIds() {
    if (!hash_ids_) {
        std::unordered_set<HashId> hash_ids;
        hash_ids.reserve(static_cast<size_t>(*db_.QueryOne<int64_t>("SELECT count(*) FROM file_inbox;")));
        for (HashId hash_id : db_.Query<HashId>("SELECT hash_id FROM file_inbox;")) hash_ids.insert(hash_id);
        hash_ids_ = std::move(hash_ids);
    }
    return *hash_ids_;
}

std::vector<Hash> FileInbox::Filter(const std::vector<Hash>& hashes) {
    std::map<Hash, HashId> known;
    for (const auto& [hash_id, hash] : definitions_.FindHashIdsToHashes(hashes)) known.emplace(hash, hash_id);
    std::vector<Hash> result;
    for (const Hash& hash : hashes) {
        auto found = known.find(hash);
        if (found != known.end() && Contains(found->second)) result.push_back(hash);
    }
    return result;
}

void FileInbox::ArchiveFiles(const std::vector<HashId>& hash_ids) {
    std::vector<HashId> leaving;
    for (HashId hash_id : hash_ids) {
        if (Contains(hash_id)) leaving.push_back(hash_id);
    }
    if (leaving.empty()) return;
    Change("DELETE FROM file_inbox WHERE hash_id IN (SELECT hash_id FROM mem.scratch_files);", leaving, -1);
    for (HashId hash_id : leaving) hash_ids_->erase(hash_id);
}

void FileInbox::InboxFiles(const std::vector<HashId>& hash_ids) {
    std::vector<HashId> entering;
    for (HashId hash_id : hash_ids) {
        if (!Contains(hash_id)) entering.push_back(hash_id);
    }
    if (entering.empty()) return;
    Change("INSERT OR IGNORE INTO file_inbox (hash_id) SELECT hash_id FROM mem.scratch_files;", entering, 1);
    hash_ids_->insert(entering.begin(), entering.end());
}

void FileInbox::Change(const std::string& statement, const std::vector<HashId>& hash_ids, int sign) {
    FillScratchFiles(db_, hash_ids);
    db_.Execute(statement);
    for (ServiceId service_id : services_.GetServiceIds(FILE_SERVICES)) {
        int64_t count = *db_.QueryOne<int64_t>(
            "SELECT count(*) FROM mem.scratch_files CROSS JOIN current_files USING (hash_id) WHERE service_id = ?;",
            service_id);
        counters_.Add(service_id, SERVICE_INFO_NUM_INBOX, sign * count);
    }
}

}  // namespace tarvel::client
