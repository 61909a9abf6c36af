#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/ClientToServerUpdate.h"

namespace tarvel::repository {

// Content that one account wants added or deleted, as a moderator sees it. Never changed once made.
class Petition : public Serialisable<Petition, SERIALISABLE_TYPE_PETITION, 1> {
public:
    Petition() = default;  // only to be read into
    // The action is pend or petition.
    Petition(ContentUpdateAction action, AccountPtr petitioner_account, std::string reason,
             std::vector<ContentPtr> contents);

    ContentUpdateAction GetAction() const { return action_; }
    const AccountPtr& GetPetitionerAccount() const { return petitioner_account_; }
    const std::string& GetReason() const { return reason_; }
    const std::vector<ContentPtr>& GetContents() const { return contents_; }

    // "ADD" or "DELETE", and red, green and blue to show it in.
    std::pair<std::string, std::array<uint8_t, 3>> GetActionTextAndColour() const;

    // The moderator's decision on some of the contents, to be sent to the server. An approval also gives what it
    // changes in the client's own records.
    std::pair<ClientToServerUpdate, std::vector<client::ContentUpdate>> GetApproval(
        const std::vector<ContentPtr>& contents) const;
    ClientToServerUpdate GetDenial(const std::vector<ContentPtr>& contents) const;

protected:
    JsonValue GetSerialisableInfo() const override {
        return ToJsonList(action_, petitioner_account_, reason_, contents_);
    }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    ClientToServerUpdate MakeUpdate(ContentUpdateAction action, const std::vector<ContentPtr>& contents) const;

    ContentUpdateAction action_ = CONTENT_UPDATE_PETITION;
    AccountPtr petitioner_account_ = Account::GenerateUnknownAccount();
    std::string reason_;
    std::vector<ContentPtr> contents_;
};

}  // namespace tarvel::repository
