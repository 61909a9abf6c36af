#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/db_actions/TagActions.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

// The siblings or parents of one service as they were loaded, and the user's changes to them. On a local service,
// "pending" means to be added and "petitioned" to be deleted. Searches are indexed, so they stay quick with a million
// pairs. Construct it on a worker; one thread at a time may use it.
class EditedTagPairs {
public:
    explicit EditedTagPairs(StatusesToPairs loaded = {});
    EditedTagPairs(EditedTagPairs&&) = default;
    EditedTagPairs& operator=(EditedTagPairs&&) = default;

    size_t GetNumCurrent() const { return current_->size(); }
    // The current pairs never change, so any thread may read them.
    std::shared_ptr<const std::set<TagPair>> GetCurrent() const { return current_; }
    std::optional<ContentStatus> GetStatus(const TagPair& pair) const;  // pending, else petitioned, else current

    // The right-hand tags of the live pairs (current or pending, and not petitioned) with this left-hand tag.
    std::vector<std::string> GetLivePartners(const std::string& left) const;

    // The pairs with one of the tags on either side; without tags, the pending and petitioned ones. May repeat a pair.
    std::vector<TagPair> Find(const std::set<std::string>& tags) const;
    std::vector<TagPair> GetAll() const;

    void Pend(const TagPair& pair, std::optional<std::string> reason = {}) { pending_[pair] = std::move(reason); }
    void Petition(const TagPair& pair, std::optional<std::string> reason) { petitioned_[pair] = std::move(reason); }
    void RescindPend(const TagPair& pair) { pending_.erase(pair); }
    void RescindPetition(const TagPair& pair) { petitioned_.erase(pair); }
    void DropChanges();

    // What makes the database hold the edited pairs. Removals come first, because they free a sibling's old tag.
    std::vector<ContentUpdate> GetContentUpdates(ContentType content_type, bool is_local) const;

private:
    using PairsToReasons = std::map<TagPair, std::optional<std::string>>;

    std::shared_ptr<const std::set<TagPair>> current_;
    std::vector<const TagPair*> current_by_right_;
    PairsToReasons loaded_pending_, loaded_petitioned_;
    PairsToReasons pending_, petitioned_;
};

}  // namespace tarvel::client
