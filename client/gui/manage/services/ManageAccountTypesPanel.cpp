#include "client/gui/manage/services/ManageAccountTypesPanel.h"

#include <fmt/format.h>

#include "client/gui/manage/services/EditAccountTypePanel.h"
#include "client/gui/widgets/base/EditObjectInDialog.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"

namespace tarvel::client {

using repository::AccountType;
using repository::AccountTypePtr;

namespace {

constexpr ListLayout ACCOUNT_TYPES{"account_types", 10, 40, {{{"title", STRETCH}}}};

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
    LabelledValues<Bytes> remaining;
    for (const AccountTypePtr& type : list_->GetData()) {
        if (!Contains(doomed, type)) remaining.emplace_back(type->GetTitle(), type->GetAccountTypeKey());
    }
    if (remaining.empty()) return ShowMessageBox(this, "You cannot delete every account type!");

    std::map<Bytes, Bytes> choices;  // they count only if the whole deletion goes through
    for (const AccountTypePtr& type : doomed) {
        const std::optional<Bytes> replacement =
            remaining.size() == 1
                ? remaining[0].second
                : SelectFromList(this, fmt::format("what should deleted {} accounts become?", type->GetTitle()),
                                 remaining);
        if (!replacement) return;
        choices[type->GetAccountTypeKey()] = *replacement;
    }
    replacements_.merge(choices);
    list_->DeleteDatas(doomed);
}

std::function<void()> ManageAccountTypesPanel::PrepareCommit() {
    return [server = server_, types = list_->GetData(), replacements = replacements_] {
        server.SetAccountTypes(types, replacements);
    };
}

}  // namespace tarvel::client
