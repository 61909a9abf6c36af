#include "client/gui/manage/tags/ManageTagsPage.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <unordered_set>

#include "client/core/Topics.h"
#include "client/core/db_actions/TagActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/tags/MigrateTagsPanel.h"
#include "client/gui/manage/tags/PastedLines.h"
#include "client/gui/manage/tags/SuggestedTagsPanel.h"
#include "client/gui/manage/tags/TagServices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/gui/widgets/tags/StaticBoxSorterForListBoxTags.h"
#include "client/gui/widgets/windows/MainWindow.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/TarvelDB.h"

// In the viewer's frame, the page may be destroyed during any question. The answer is then "cancel", after which the
// code must not touch the page.
namespace tarvel::client {

ManageTagsPage::ManageTagsPage(wxWindow* parent, GUIContext& context, const ServiceKey& file_service_key,
                               KnownService service, const std::vector<MediaPtr>& files, bool immediate_commit,
                               std::function<void()> ok)
    : ServicePage(parent, std::move(service)),
      context_(context),
      immediate_commit_(immediate_commit),
      ok_(std::move(ok)),
      editor_(service_, context.tag_siblings(), context.tag_parents()) {
    suggested_tags_ = new SuggestedTagsPanel(this, context, service_.key, files.size(),
                                             [this](const Tags& tags, TagEntryMode mode) { AddTags(tags, mode); });

    auto* box = new StaticBoxSorterForListBoxTags(this, context, "tags");
    tags_box_ = new ListBoxTagsSelectionTagsDialog(
        box, context, [this](const Tags& tags) { EnterTags(tags); }, [this](const Tags& tags) { RemoveTags(tags); });
    box->SetTagsBox(tags_box_);
    box->ChangeTagService(service_.key);
    box->Add(Row({
        Grow(new BetterButton(box, editor_.IsLocal() ? "remove all/selected tags" : "petition all/selected tags",
                              [this] { RemoveSelectedOrAllTags(); })),
        new MenuBitmapButton(box, GlobalBMPs::family, GetSiblingsAndParentsItems(),
                             "Hard-replace all applicable tags with their siblings and add missing parents."),
        new BetterBitmapButton(
            box, GlobalBMPs::copy, [this] { Copy(); },
            "Copy selected tags to the clipboard. If none are selected, copies all."),
        new BetterBitmapButton(
            box, GlobalBMPs::paste,
            [this] {
                SetTagBoxFocus();
                Paste(GetClipboardLines());
            },
            "Paste newline-separated tags from the clipboard into here."),
        new MenuBitmapButton(box, GlobalBMPs::cog, GetCogItems(), "options"),
    }));
    SetMinSizeInCharacters(tags_box_, 48, 10);

    const auto expands_parents = [this] { return context_.options().GetBoolean("add_parents_on_manage_tags"); };
    add_tag_box_ = new AutoCompleteDropdownTagsWrite(
        this, context, [this](const Tags& tags) { AddTags(tags); }, file_service_key, service_.key,
        {.expand_parents = expands_parents(), .on_null_entry = ok_, .on_paste_lines = [this](const auto& lines) {
             Paste(lines);
         }});
    SetSizer(Row({Grow(suggested_tags_, 1), Grow(Column({Grow(box), add_tag_box_}))}));
    Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) { SetTagBoxFocus(); });

    tasks_.Subscribe(topic::checkbox_manager_inverted,
                     [this, expands_parents] { add_tag_box_->SetExpandParents(expands_parents()); });
    if (immediate_commit_) {
        tasks_.Subscribe(topic::content_updates_gui,
                         [this](const ContentUpdatesPtr& updates) { ProcessContentUpdates(*updates); });
    }
    SetMedia(files);
}

MenuItems ManageTagsPage::GetSiblingsAndParentsItems() {
    const auto item = [this](std::string_view scope, const ServiceKey& rules_service_key) {
        return MenuItem::Normal(
            fmt::format("Hard-replace all applicable tags with their siblings and add missing parents. ({})", scope),
            "Fix siblings and parents.", [this, rules_service_key] { DoSiblingsAndParents(rules_service_key); });
    };
    return {item("Just this service's siblings and parents", service_.key),
            item("All service siblings and parents", COMBINED_TAG_SERVICE_KEY)};
}

MenuItems ManageTagsPage::GetCogItems() {
    const auto flip_show_deleted = [this] {
        show_deleted_ = !show_deleted_;
        tags_box_->SetShow(CONTENT_STATUS_DELETED, show_deleted_);
    };
    MenuItems items = {
        MenuItem::Check("auto-add entered tags' parents on add/pend action",
                        "If checked, adding any tag that has parents will also add those parents.",
                        CheckboxManagerOptions("add_parents_on_manage_tags")),
        MenuItem::Check("auto-replace entered siblings on add/pend action",
                        "If checked, adding any tag that has a sibling will instead add that sibling.",
                        CheckboxManagerOptions("replace_siblings_on_manage_tags")),
        MenuItem::Check("allow remove/petition result on tag input for already existing tag",
                        "If checked, inputting a tag that already exists will try to remove it.",
                        CheckboxManagerOptions("allow_remove_on_manage_tags_input")),
        MenuItem::Check("confirm remove/petition tags on explicit delete actions",
                        "If checked, clicking the remove/petition tags button (or hitting the deleted key on the list) "
                        "will first confirm the action with a yes/no dialog.",
                        CheckboxManagerOptions("yes_no_on_remove_on_manage_tags")),
        MenuItem::Check("show deleted", "Show deleted tags, if any.",
                        CheckboxManagerCalls(flip_show_deleted, [this] { return show_deleted_; })),
        MenuItem::Separator(),
        MenuItem::Normal("migrate tags for these files",
                         "Migrate the tags for the files used to launch this manage tags panel.",
                         [this] { MigrateTags(); }),
    };
    if (AccountHasPermission(context_.services(), service_.key, CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_OVERRULE)) {
        items.push_back(MenuItem::Separator());
        items.push_back(MenuItem::Normal("modify users who added the selected tags",
                                         "Modify the users who added the selected tags.",
                                         [this] { ShowMessageBox(this, "this does not work yet!"); }));
    }
    return items;
}

void ManageTagsPage::SetMedia(const std::vector<MediaPtr>& files) {
    editor_.SetFiles(files);
    if (!files.empty()) suggested_tags_->SetMedia(files);
    ShowTags();
}

void ManageTagsPage::SetTagBoxFocus() {
    add_tag_box_->SetFocus();
}

void ManageTagsPage::CleanBeforeDestroy() {
    add_tag_box_->CancelCurrentResultsFetchJob();
}

bool ManageTagsPage::ProcessApplicationCommand(const ApplicationCommand& command) {
    const auto* name = std::get_if<std::string>(&command.GetData());
    if (!name) return false;
    if (*name != "set_search_focus") return suggested_tags_->TakeFocusForUser(*name);
    SetTagBoxFocus();
    return true;
}

// The pages share their files, and each applies the updates of its own service.
void ManageTagsPage::ProcessContentUpdates(const ServiceKeysToContentUpdates& updates) {
    const auto found = updates.find(service_.key);
    if (found != updates.end() && editor_.Apply(found->second)) ShowTags();
}

// ---- entering tags

void ManageTagsPage::AddTags(const Tags& tags, TagEntryMode mode) {
    EnterTags(tags, context_.options().GetBoolean("allow_remove_on_manage_tags_input") ? mode : TagEntryMode::ONLY_ADD);
}

void ManageTagsPage::RemoveTags(const Tags& tags) {
    if (tags.empty()) return;
    const std::vector<MediaPtr> files = editor_.GetFiles();
    if (context_.options().GetBoolean("yes_no_on_remove_on_manage_tags") &&
        !Confirm(this, GetRemoveTagsQuestion(SortNumericTags({tags.begin(), tags.end()})))) {
        return;
    }
    if (files != editor_.GetFiles())  // the file may leave the viewer behind the question
        return ShowMessageBox(this, "The media viewer has moved to another file, so no tags were removed.");
    EnterTags(tags, TagEntryMode::ONLY_REMOVE);
}

void ManageTagsPage::EnterTags(const Tags& tags, TagEntryMode mode) {
    if (tags.empty() || TellIfNothingToEdit()) return;
    const std::vector<TagEntryChoice> choices = editor_.GetChoices(tags, mode);
    if (choices.empty()) return;

    std::optional<size_t> index = 0;
    if (choices.size() > 1) {
        std::vector<std::pair<std::string, std::string>> buttons;
        for (const TagEntryChoice& choice : choices) buttons.emplace_back(choice.GetLabel(), choice.GetToolTip());
        index = SelectIndexFromButtons(this, "What would you like to do?", buttons);
        if (!index) return;
    }
    const TagEntryChoice& choice = choices[*index];

    const ClientOptions& options = context_.options();
    MappingsEditor::EntryOptions entry_options{
        .replace_siblings = options.GetBoolean("replace_siblings_on_manage_tags"),
        .add_parents = options.GetBoolean("add_parents_on_manage_tags")};
    if (choice.action == CONTENT_UPDATE_PETITION) {
        entry_options.reason = AskPetitionReason(choice);
        if (!entry_options.reason) return;
    }

    MappingsEditor::Entry entry = editor_.MakeEntry(choice, entry_options);
    if (immediate_commit_) {
        PushRecentTags(std::move(entry.recent_tags));
    } else {
        std::ranges::move(entry.recent_tags, std::back_inserter(recent_tags_));
    }
    Commit(std::move(entry.updates));
}

void ManageTagsPage::PushRecentTags(std::vector<std::string> tags) {
    if (!tags.empty() && context_.options().GetNoneableInteger("num_recent_tags"))
        context_.db().Write(action::push_recent_tags, service_.key, std::move(tags));
}

void ManageTagsPage::SaveRecentTags() {
    std::unordered_set<std::string> added;
    for (const Group& group : groups_) {
        for (const ContentUpdate& update : group) {
            if (update.GetAction() == CONTENT_UPDATE_ADD || update.GetAction() == CONTENT_UPDATE_PEND)
                added.insert(update.GetRow<MappingRow>().tag);
        }
    }
    std::erase_if(recent_tags_, [&](const std::string& tag) { return !added.contains(tag); });
    PushRecentTags(std::exchange(recent_tags_, {}));
}

bool ManageTagsPage::TellIfNothingToEdit() {
    return !RunUnlessVetoed(this, [this] {
        CheckServiceExists(context_.services(), service_);
        if (editor_.GetFiles().empty())
            throw VetoException("The media viewer shows no file, so there is nothing to tag.");
    });
}

std::optional<std::string> ManageTagsPage::AskPetitionReason(const TagEntryChoice& choice) {
    if (AccountHasPermission(context_.services(), service_.key, CONTENT_TYPE_MAPPINGS, PERMISSION_ACTION_OVERRULE))
        return "admin";
    return EnterText(this, choice.GetReasonQuestion(),
                     {.suggestions = {"mangled parse/typo", "not applicable", "should be namespaced"}});
}

void ManageTagsPage::Commit(Group group) {
    if (group.empty()) return;
    editor_.Apply(group);
    ShowTags();
    if (immediate_commit_) {
        context_.WriteContentUpdates({{service_.key, std::move(group)}});
    } else {
        for (const ContentUpdate& update : group) {
            const std::string& tag = update.GetRow<MappingRow>().tag;
            known_parents_[tag] = editor_.GetParents(tag);
        }
        AppendChanges(groups_, std::move(group));
    }
}

void ManageTagsPage::AddNewParents() {
    if (!context_.options().GetBoolean("add_parents_on_manage_tags")) return;
    TagEntryChoice parents{editor_.IsLocal() ? CONTENT_UPDATE_ADD : CONTENT_UPDATE_PEND, {}};
    for (const ContentUpdate& update : groups_ | std::views::join) {
        if (update.GetAction() != parents.action) continue;
        const auto& [tag, hashes] = update.GetRow<MappingRow>();
        for (const TagText& parent : editor_.GetParents(tag)) {
            // The user may have taken out one that came with the tag.
            if (std::ranges::count(known_parents_[tag], parent) == 0) parents.rows.push_back({parent.str(), hashes});
        }
    }
    Commit(editor_.MakeEntry(parents, {.replace_siblings = false, .add_parents = false}).updates);
}

void ManageTagsPage::ShowTags() {
    tags_box_->SetTagsByMedia(editor_.GetFiles());
}

// ---- the buttons

// Each begins by giving the focus to the tag box, as a double click in a list does: the user goes on typing, and Enter
// must not press the button again, or remove the tag that was just added.

void ManageTagsPage::RemoveSelectedOrAllTags() {
    SetTagBoxFocus();
    Tags tags = editor_.GetCurrentAndPendingTags();
    if (const Tags selected = tags_box_->GetSelectedTags(); !selected.empty())
        std::erase_if(tags, [&](const std::string& tag) { return !selected.contains(tag); });
    RemoveTags(tags);
}

void ManageTagsPage::Copy() {
    SetTagBoxFocus();
    Tags tags = tags_box_->GetSelectedTags();
    if (tags.empty()) tags = editor_.GetCurrentAndPendingTags();
    if (!tags.empty()) ToClipboard(JoinTexts(SortNumericTags({tags.begin(), tags.end()}), "\n"));
}

void ManageTagsPage::Paste(const std::vector<std::string>& lines) {
    Tags tags = CleanTags(lines);
    tags.erase("*");  // no search would find it
    AddTags(tags, TagEntryMode::ONLY_ADD);
}

void ManageTagsPage::DoSiblingsAndParents(const ServiceKey& rules_service_key) {
    SetTagBoxFocus();
    if (TellIfNothingToEdit()) return;
    TagReplacement replacement = editor_.MakeReplacement(rules_service_key);
    if (replacement.updates.empty()) {
        ShowMessageBox(this, "No replacements seem to be needed.");
    } else if (Confirm(this, replacement.summary, {.yes_label = "do it", .no_label = "forget it"})) {
        Commit(std::move(replacement.updates));
    }
}

void ManageTagsPage::MigrateTags() {
    if (!context_.main_window() || TellIfNothingToEdit()) return;
    Hashes hashes;
    for (const MediaPtr& file : editor_.GetFiles()) hashes.insert(file->GetHash());
    ShowInFrame<MigrateTagsPanel>(context_.main_window()->GetFrame(), "tag migration", context_, service_.key,
                                  std::move(hashes));
    ok_();
}

}  // namespace tarvel::client
