#include "client/gui/pages/commands/EditDuplicateActionOptionsPanel.h"

#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/EditTagFilterPanel.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

EditDuplicateActionOptionsPanel::EditDuplicateActionOptionsPanel(wxWindow* parent, GUIContext& context,
                                                                 DuplicateType duplicate_type,
                                                                 DuplicateActionOptions options, bool for_custom_action)
    : EditPanel(parent), context_(context), duplicate_type_(duplicate_type) {
    wxWindow* tag_box = MakeTagBox();
    wxWindow* rating_box = MakeRatingBox();
    options.DropInvalidActions(context.services());
    tag_actions_->SetData(options.tag_actions);
    rating_actions_->SetData(options.rating_actions);

    sync_archive_ = new CheckBox(this, options.sync_archive);
    sync_urls_action_ = new BetterChoice<std::optional<ContentMergeAction>>(this);
    sync_urls_action_->Append("sync nothing", std::nullopt);
    for (const ContentMergeAction action : {CONTENT_MERGE_ACTION_COPY, CONTENT_MERGE_ACTION_TWO_WAY_MERGE}) {
        if (action == CONTENT_MERGE_ACTION_COPY && duplicate_type != DUPLICATE_BETTER) continue;
        sync_urls_action_->Append(content_merge_string_lookup[action], action);
    }
    const bool are_duplicates = duplicate_type != DUPLICATE_ALTERNATE && duplicate_type != DUPLICATE_FALSE_POSITIVE;
    const bool may_sync_urls = are_duplicates || for_custom_action;
    sync_urls_action_->SetValue(may_sync_urls ? options.sync_urls_action : std::nullopt);
    sync_urls_action_->Enable(may_sync_urls);

    SetSizer(Column({
        Grow(tag_box),
        Grow(rating_box),
        WrapInGrid(this, {{"if one file is archived, archive the other as well: ", sync_archive_},
                          {"sync known urls?: ", sync_urls_action_}}),
    }));
}

wxWindow* EditDuplicateActionOptionsPanel::MakeTagBox() {
    auto* box = new StaticBox(this, "tag services");
    auto* panel = new BetterListCtrlPanel(box);
    tag_actions_ = panel->MakeList<TagAction, &TagAction::service_key>(
        list_layout::duplicate_action_options_tag_services, [this](const TagAction& row) {
            return ListRow{GetServiceName(row.service_key), content_merge_string_lookup[row.action],
                           row.filter->ToPermittedString()};
        });
    tag_actions_->UseSimpleDelete();
    panel->AddButton("add", [this] { AddTagAction(); });
    panel->AddEditButton([this] {
        tag_actions_->EditSelected(
            [this](const TagAction& row) { return AskForTagAction(row.service_key, *row.filter); });
    });
    panel->AddDeleteButton();
    box->Add(Grow(panel));
    return box;
}

wxWindow* EditDuplicateActionOptionsPanel::MakeRatingBox() {
    auto* box = new StaticBox(this, "rating services");
    auto* panel = new BetterListCtrlPanel(box);
    rating_actions_ = panel->MakeList<RatingAction, &RatingAction::service_key>(
        list_layout::duplicate_action_options_rating_services, [this](const RatingAction& row) {
            return ListRow{GetServiceName(row.service_key), content_merge_string_lookup[row.action]};
        });
    rating_actions_->UseSimpleDelete();
    panel->AddButton("add", [this] { AddRatingAction(); });
    if (duplicate_type_ == DUPLICATE_BETTER) {  // the other types have only one action
        panel->AddEditButton([this] {
            rating_actions_->EditSelected(
                [this](const RatingAction& row) { return AskForRatingAction(row.service_key); });
        });
    }
    panel->AddDeleteButton();
    box->Add(Grow(panel));
    return box;
}

std::string EditDuplicateActionOptionsPanel::GetServiceName(const ServiceKey& service_key) const {
    const auto service = context_.services().FindKnownService(service_key);
    return service ? service->name : "unknown service";
}

template <class List>
std::optional<ServiceKey> EditDuplicateActionOptionsPanel::SelectUnlistedService(
    const List& list, const std::vector<ServiceType>& types) {
    LabelledValues<ServiceKey> choices;
    const auto rows = list.GetData();
    for (const KnownService& service : context_.services().GetKnownServices(types)) {
        const auto is_for_it = [&](const auto& row) { return row.service_key == service.key; };
        if (std::ranges::none_of(rows, is_for_it)) choices.emplace_back(service.name, service.key);
    }
    if (!choices.empty()) return SelectFromList(this, "select service", choices);
    ShowMessageBox(this, "You have no more tag or rating services to add! Try editing the existing ones instead!");
    return std::nullopt;
}

std::optional<ContentMergeAction> EditDuplicateActionOptionsPanel::SelectAction(const ServiceKey& service_key) {
    if (duplicate_type_ != DUPLICATE_BETTER) return CONTENT_MERGE_ACTION_TWO_WAY_MERGE;
    const auto service = context_.services().FindKnownService(service_key);
    const bool can_move = service && service->type != TAG_REPOSITORY;
    LabelledValues<ContentMergeAction> choices;
    for (const auto& [action, name] : content_merge_string_lookup) {
        if (can_move || action != CONTENT_MERGE_ACTION_MOVE) choices.emplace_back(name, action);
    }
    return SelectFromList(this, "select action", choices);
}

std::optional<DuplicateActionOptions::TagAction> EditDuplicateActionOptionsPanel::AskForTagAction(
    const ServiceKey& service_key, const TagFilter& filter) {
    const auto action = SelectAction(service_key);
    if (!action) return std::nullopt;
    const auto edited =
        EditInDialog<EditTagFilterPanel>(this, "edit which tags will be merged", context_, filter,
                                         /*prefer_blacklist=*/false, context_.domain_manager().GetParserNamespaces());
    if (!edited) return std::nullopt;
    return TagAction{service_key, *action, std::make_shared<const TagFilter>(*edited)};
}

std::optional<DuplicateActionOptions::RatingAction> EditDuplicateActionOptionsPanel::AskForRatingAction(
    const ServiceKey& service_key) {
    const auto action = SelectAction(service_key);
    if (!action) return std::nullopt;
    return RatingAction{service_key, *action};
}

void EditDuplicateActionOptionsPanel::AddTagAction() {
    const auto service_key = SelectUnlistedService(*tag_actions_, {LOCAL_TAG, TAG_REPOSITORY});
    const auto row = service_key ? AskForTagAction(*service_key, TagFilter()) : std::nullopt;
    if (!row) return;
    tag_actions_->AddData(*row);
    tag_actions_->Sort();
}

void EditDuplicateActionOptionsPanel::AddRatingAction() {
    const auto service_key = SelectUnlistedService(*rating_actions_, {LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL});
    const auto row = service_key ? AskForRatingAction(*service_key) : std::nullopt;
    if (!row) return;
    rating_actions_->AddData(*row);
    rating_actions_->Sort();
}

DuplicateActionOptions EditDuplicateActionOptionsPanel::GetValue() {
    DuplicateActionOptions options;
    options.tag_actions = tag_actions_->GetData();
    options.rating_actions = rating_actions_->GetData();
    options.sync_archive = sync_archive_->GetValue();
    options.sync_urls_action = sync_urls_action_->GetValue();
    return options;
}

}  // namespace tarvel::client
