#include "foundation/network/repository/Petition.h"

namespace tarvel::repository {

Petition::Petition(ContentUpdateAction action, AccountPtr petitioner_account, std::string reason,
                   std::vector<ContentPtr> contents)
    : action_(action),
      petitioner_account_(std::move(petitioner_account)),
      reason_(std::move(reason)),
      contents_(std::move(contents)) {}

std::pair<std::string, std::array<uint8_t, 3>> Petition::GetActionTextAndColour() const {
    if (action_ == CONTENT_UPDATE_PEND) return {"ADD", {127, 255, 127}};
    return {"DELETE", {255, 127, 127}};
}

std::pair<ClientToServerUpdate, std::vector<client::ContentUpdate>> Petition::GetApproval(
    const std::vector<ContentPtr>& contents) const {
    ClientToServerUpdate update = MakeUpdate(action_, contents);
    auto content_updates = update.GetClientsideContentUpdates();
    return {std::move(update), std::move(content_updates)};
}

ClientToServerUpdate Petition::GetDenial(const std::vector<ContentPtr>& contents) const {
    return MakeUpdate(action_ == CONTENT_UPDATE_PEND ? CONTENT_UPDATE_DENY_PEND : CONTENT_UPDATE_DENY_PETITION,
                      contents);
}

ClientToServerUpdate Petition::MakeUpdate(ContentUpdateAction action, const std::vector<ContentPtr>& contents) const {
    ClientToServerUpdate update;
    // Without the reason, which servers don't read from moderators: a long one on each row could make it too large.
    for (const ContentPtr& content : contents) update.AddContent(action, content);
    return update;
}

void Petition::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, action_, petitioner_account_, reason_, contents_);
    if (action_ != CONTENT_UPDATE_PEND && action_ != CONTENT_UPDATE_PETITION) {
        throw SerialisationException("A petition asks for neither adding nor deleting!");
    }
}

}  // namespace tarvel::repository
