#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "foundation/base/model/ContentUpdate.h"
#include "foundation/network/repository/Content.h"

namespace tarvel::repository {

// What a client sends to a repository: content that its user wants added (pend) or deleted (petition), and a
// moderator's refusals of either. Has no lock.
class ClientToServerUpdate : public Serialisable<ClientToServerUpdate, SERIALISABLE_TYPE_CLIENT_TO_SERVER_UPDATE, 1> {
public:
    using ContentAndReason = std::pair<ContentPtr, std::string>;

    void AddContent(ContentUpdateAction action, ContentPtr content, std::string reason = "");

    bool HasContent() const { return !actions_to_contents_and_reasons_.empty(); }

    // The contents of one type under one action, in the order in which they were added.
    std::vector<ContentAndReason> GetContentDataIterator(ContentType content_type, ContentUpdateAction action) const;

    std::set<Hash> GetHashes() const;

    // Returns the client's own updates for after the server has accepted this: pended content is added, petitioned
    // content deleted.
    std::vector<client::ContentUpdate> GetClientsideContentUpdates() const;

protected:
    JsonValue GetSerialisableInfo() const override { return ToJson(actions_to_contents_and_reasons_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::map<ContentUpdateAction, std::vector<ContentAndReason>> actions_to_contents_and_reasons_;
};

// The same change to the client's own records. Nothing for added files: those arrive with their information.
std::optional<client::ContentUpdate> ToClientsideContentUpdate(const Content& content, ContentUpdateAction action);

}  // namespace tarvel::repository
