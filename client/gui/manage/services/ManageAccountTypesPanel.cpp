#include "client/gui/manage/services/ManageAccountTypesPanel.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/gui/manage/services/EditAccountTypePanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"

namespace tarvel::client {

using repository::AccountType;
using repository::AccountTypePtr;

namespace {

constexpr ListLayout ACCOUNT_TYPES{"account_types", 10, 40, {{{"title", STRETCH}}}};

int CountRights(const AccountTypePtr& type) {
    int count = 0;
    const auto permissions = std::get<AccountType::Permissions>(type->ToTuple());
    for (const auto& [content_type, action] : permissions) count += action + 1;
    return count;
}

}  // namespace

ManageAccountTypesPanel::ManageAccountTypesPanel(wxWindow* parent, ServerAdministration server,
                                                 const ServerAdministration::AccountTypes& types)
    : BackgroundCommitPanel(parent), server_(std::move(server)), original_(types) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<AccountTypePtr>(ACCOUNT_TYPES,
                                            [](const AccountTypePtr& type) { return ListRow{type->GetTitle()}; });
    list_->OnDelete([this] { Delete(); });
    panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton([this] { list_->EditSelected([this](const AccountTypePtr& type) { return Edit(type); }); });
    panel->AddDeleteButton();
    list_->SetData(types);
    SetSizer(Column({Grow(panel)}));
}

AccountTypePtr ManageAccountTypesPanel::Edit(const AccountTypePtr& type) {
    return EditObjectInDialog<EditAccountTypePanel>(this, "edit account type", type,
                                                    server_.GetService().GetServiceType());
}

void ManageAccountTypesPanel::Add() {
    if (auto type = Edit(AccountType::GenerateNewAccountTypeFromParameters("new account type", {},
                                                                           std::make_shared<BandwidthRules>()))) {
        list_->AddData(type);
        list_->Sort();
    }
}

void ManageAccountTypesPanel::Delete() {
    const std::vector<AccountTypePtr> doomed = list_->GetSelected();
    if (doomed.empty() || !ConfirmRemoval(this, doomed.size())) return;
    std::vector<AccountTypePtr> remaining = list_->GetData();
    std::erase_if(remaining, [&](const AccountTypePtr& type) { return Contains(doomed, type); });
    if (remaining.empty()) return ShowMessageBox(this, "You cannot delete every account type!");
    // The question begins with the type that may do least. It is asked even if only the administrators' type is left.
    std::ranges::sort(remaining, {}, CountRights);
    LabelledValues<Bytes> types;
    for (const AccountTypePtr& type : remaining) types.emplace_back(type->GetTitle(), type->GetAccountTypeKey());

    std::map<Bytes, Bytes> choices;  // they count only if the whole deletion goes through
    for (const AccountTypePtr& type : doomed) {
        const std::optional<Bytes> replacement =
            SelectFromList(this, fmt::format("what should deleted {} accounts become?", type->GetTitle()), types,
                           {.index_to_select = 0, .sort = false});
        if (!replacement) return;
        choices[type->GetAccountTypeKey()] = *replacement;
    }
    replacements_.merge(choices);
    list_->DeleteDatas(doomed);
}

std::function<void()> ManageAccountTypesPanel::PrepareCommit() {
    return [server = server_, former = original_, types = list_->GetData(), replacements = replacements_] {
        server.SetAccountTypes(former, types, replacements);
    };
}

}  // namespace tarvel::client
