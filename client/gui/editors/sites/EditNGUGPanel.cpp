#include "client/gui/editors/sites/EditNGUGPanel.h"

#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/EditChooseMultiple.h"

namespace tarvel::client {

EditNGUGPanel::EditNGUGPanel(wxWindow* parent, const NestedGalleryURLGenerator& ngug,
                             std::vector<GUGPtr> available_gugs)
    : EditPanel(parent),
      key_(ngug.gug_key),
      available_gugs_(std::move(available_gugs)),
      initial_members_(ToPointers(ngug.gug_keys_and_names)) {
    name_ = new TextCtrl(this, ngug.GetName());
    initial_search_text_ = new TextCtrl(this, ngug.initial_search_text);
    SetMinSizeInCharacters(name_, 36);

    auto* panel = new BetterListCtrlPanel(this);
    members_ = panel->MakeList<MemberPtr>(FitListToDisplay(list_layout::ngug_gugs), [this](const MemberPtr& member) {
        return ListRow{member->second, FindGUG(available_gugs_, *member) ? "yes" : "no"};
    });
    members_->UseSimpleDelete();
    members_->SetData(initial_members_);
    panel->AddButton("add", [this] { Add(); });
    panel->AddDeleteButton();

    SetSizer(Column({
        WrapInGrid(this, {{"name: ", name_}, {"initial search text (to prompt user): ", initial_search_text_}}),
        Grow(panel),
    }));
    SetFocusLater(name_);
}

void EditNGUGPanel::Add() {
    const std::vector<MemberPtr> members = members_->GetData();
    std::vector<CheckChoice<GUGPtr>> choices;
    for (const GUGPtr& gug : available_gugs_) {
        const bool is_member = std::ranges::any_of(members, [&](const MemberPtr& member) {
            return member->first == gug->gug_key || member->second == gug->GetName();
        });
        if (!is_member) choices.push_back({gug->GetName(), gug});
    }
    if (choices.empty()) return ShowMessageBox(this, "No remaining gugs available!");

    const auto chosen = ChooseMultiple(this, "choose gugs", std::move(choices));
    if (!chosen) return;
    for (const GUGPtr& gug : *chosen) members_->AddData(std::make_shared<const GUGKeyAndName>(gug->GetGUGKeyAndName()));
    members_->Sort();
}

std::shared_ptr<const NestedGalleryURLGenerator> EditNGUGPanel::GetValue() {
    auto ngug = std::make_shared<NestedGalleryURLGenerator>(name_->GetText());
    ngug->gug_key = key_;
    ngug->initial_search_text = initial_search_text_->GetText();
    ngug->gug_keys_and_names = ToValues(KeepOrderIfUnchanged(initial_members_, members_->GetData()));
    ngug->RepairGUGs(available_gugs_);
    return ngug;
}

}  // namespace tarvel::client
