#include "client/gui/manage/services/EditAccountTypePanel.h"

#include <fmt/format.h>

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BandwidthRulesCtrl.h"

namespace tarvel::client {

using repository::AccountType;

EditAccountTypePanel::EditAccountTypePanel(wxWindow* parent, ServiceType service_type, const AccountType& account_type)
    : EditPanel(parent), account_type_key_(account_type.GetAccountTypeKey()) {
    const auto [key, title, permissions, bandwidth_rules] = account_type.ToTuple();
    title_ = new TextCtrl(this, title);

    auto* box = new StaticBox(this, "permissions");
    std::vector<GridRow> rows;
    for (const auto& [content_type, actions] : repository::GetPossiblePermissions(service_type)) {
        auto* choice = new BetterChoice<std::optional<PermissionAction>>(box);
        for (const std::optional<PermissionAction>& action : actions) {
            for (const PermissionText& entry : permission_pair_string_lookup) {
                if (entry.content_type == content_type && entry.action == action) choice->Append(entry.text, action);
            }
        }
        if (permissions.contains(content_type)) choice->SetValue(permissions.at(content_type));
        permissions_[content_type] = choice;
        rows.push_back({fmt::format("{}: ", content_type_string_lookup[content_type]), choice});
    }
    box->Add(WrapInGrid(box, rows));
    bandwidth_rules_ = new BandwidthRulesCtrl(this, *bandwidth_rules);

    SetSizer(Column({WrapInText(title_, this, "title: "), box, Grow(bandwidth_rules_)}));
    title_->SelectAll();
    SetFocusLater(title_);
}

repository::AccountTypePtr EditAccountTypePanel::GetValue() {
    AccountType::Permissions permissions;
    for (const auto& [content_type, choice] : permissions_) {
        if (const auto action = choice->GetValue()) permissions[content_type] = *action;
    }
    return AccountType::GenerateAccountTypeFromParameters(account_type_key_, title_->GetText(), std::move(permissions),
                                                          bandwidth_rules_->GetValue());
}

}  // namespace tarvel::client
