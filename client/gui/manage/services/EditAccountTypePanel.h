#pragma once

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"
#include "foundation/network/repository/AccountType.h"

namespace tarvel::client {

class BandwidthRulesCtrl;
class TextCtrl;

// Edits the title, the permissions and the bandwidth rules of an account type. It keeps its key.
class EditAccountTypePanel : public EditPanel<repository::AccountTypePtr> {
public:
    EditAccountTypePanel(wxWindow* parent, ServiceType service_type, const repository::AccountType& account_type);

    repository::AccountTypePtr GetValue() override;

protected:
    std::string DescribeValue() override { return DumpJson(GetValue()->ToSerialisableTuple()); }

private:
    const Bytes account_type_key_;
    TextCtrl* title_;
    std::map<ContentType, BetterChoice<std::optional<PermissionAction>>*> permissions_;
    BandwidthRulesCtrl* bandwidth_rules_;
};

}  // namespace tarvel::client
