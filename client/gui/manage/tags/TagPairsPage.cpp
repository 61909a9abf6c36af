#include "client/gui/manage/tags/TagPairsPage.h"

#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/tags/PastedLines.h"
#include "client/gui/manage/tags/TagServices.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListFiller.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"
#include "client/gui/widgets/toolkit/SoftFrame.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/system/FileCopies.h"

namespace tarvel::client {

namespace {

constexpr int ENTERED_TAGS_HEIGHT = 6;
constexpr int LEFT_TAG_COLUMN = 1;
constexpr int RIGHT_TAG_COLUMN = 2;
constexpr int SMALL_DISPLAY_HEIGHT = 860;  // below it, the full list would push the autocompletes out of view
constexpr size_t MAX_PAIRS_LISTED_AT_ONCE = 2000;

// In the list's order, as far as the tags decide it.
std::vector<TagPair> SortPairs(const std::vector<TagPair>& pairs, bool right_tag_first, bool ascending) {
    std::vector<std::pair<std::string, const TagPair*>> keyed;
    keyed.reserve(pairs.size());
    for (const TagPair& pair : pairs) {
        const SortValue left(pair.first), right(pair.second);
        keyed.emplace_back(right_tag_first ? right.GetKey() + left.GetKey() : left.GetKey() + right.GetKey(), &pair);
    }
    std::sort(keyed.begin(), keyed.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    if (!ascending) std::ranges::reverse(keyed);

    std::vector<TagPair> sorted;
    sorted.reserve(pairs.size());
    for (const auto& [key, pair] : keyed) sorted.push_back(*pair);
    return sorted;
}

}  // namespace

TagPairsPage::TagPairsPage(wxWindow* parent, GUIContext& context, KnownService service, ContentType content_type,
                           const Tags& tags)
    : ServicePage(parent, std::move(service)),
      context_(context),
      siblings_(content_type == CONTENT_TYPE_TAG_SIBLINGS),
      plural_(siblings_ ? "siblings" : "parents") {
    using enum TagPairsEditor::Authority;
    const bool may_overrule =
        AccountHasPermission(context.services(), service_.key, content_type, PERMISSION_ACTION_OVERRULE);
    const auto authority = service_.type == LOCAL_TAG ? LOCAL_SERVICE : may_overrule ? OVERRULE : PETITION;
    TagPairsQuestions& questions = *this;
    if (siblings_) {
        editor_ = std::make_unique<TagSiblingsEditor>(authority, questions);
    } else {
        editor_ = std::make_unique<TagParentsEditor>(authority, questions);
    }

    status_ = new BetterStaticText(this, siblings_ ? "initialising…" : "initialising…\n.\n.");
    count_ = new BetterStaticText(this);
    show_all_ = new CheckBox(this, "show all pairs");
    show_all_->OnChange([this] { UpdateList(); });
    list_panel_ = MakeList();
    SetSizer(Column({status_, Row({count_, Stretch(), show_all_}), Grow(list_panel_), MakeEntryControls()}));

    left_input_->Disable();
    right_input_->Disable();
    Load(tags);
}

TagPairsPage::~TagPairsPage() = default;

BetterListCtrlPanel* TagPairsPage::MakeList() {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<TagPair>(siblings_ ? list_layout::tag_siblings : list_layout::tag_parents,
                                     [this](const TagPair& pair) { return GetRow(pair); });
    filler_ = std::make_unique<ListFiller<TagPair>>(*list_);
    list_->OnDelete([this] { EnterSelectedPairs(); });
    list_->OnActivate([this] { EnterSelectedPairs(); });
    list_->Sort(RIGHT_TAG_COLUMN);
    if (wxGetClientDisplayRect().height < SMALL_DISPLAY_HEIGHT) list_->GrowShrinkColumnsHeight(4);

    const std::string from_clipboard = fmt::format("Load {} from text in your clipboard.", plural_);
    const std::string from_file = fmt::format("Load {} from a .txt file.", plural_);
    panel->AddMenuButton("import",
                         {MenuItem::Normal("from clipboard", from_clipboard, [this] { ImportFromClipboard(false); }),
                          MenuItem::Normal("from clipboard (only add pairs--no deletions)", from_clipboard,
                                           [this] { ImportFromClipboard(true); }),
                          MenuItem::Normal("from .txt file", from_file, [this] { ImportFromFile(false); }),
                          MenuItem::Normal("from .txt file (only add pairs--no deletions)", from_file,
                                           [this] { ImportFromFile(true); })},
                         [this] { return loaded_; });
    panel->AddMenuButton("export",
                         {MenuItem::Normal("to clipboard", fmt::format("Save selected {} to your clipboard.", plural_),
                                           [this] { ToClipboard(FormatTagPairs(list_->GetSelected())); }),
                          MenuItem::Normal("to .txt file", fmt::format("Save selected {} to a .txt file.", plural_),
                                           [this] { ExportToFile(); })},
                         Enabled::ON_SELECTION);
    panel->AddSeparator();
    panel->AddButton("add", [this] { AddEnteredPairs(); }, [this] { return loaded_ && HasUncommittedPair(); });
    return panel;
}

wxSizer* TagPairsPage::MakeEntryControls() {
    const auto make_list = [this] {
        auto* list = new ListBoxTagsStringsAddRemove(
            this, context_, service_.key, [this](const Tags&) { tasks_.Post([this] { UpdateList(); }); }, false);
        list->SetHeightNumChars(ENTERED_TAGS_HEIGHT);
        return list;
    };
    left_list_ = make_list();
    LayoutItem right_side = nullptr;
    if (siblings_) {
        auto* place = new wxPanel(this);
        AddSoftFrame(place);
        new_tag_label_ = new BetterStaticText(place, "", wxST_ELLIPSIZE_END | wxALIGN_CENTRE_HORIZONTAL);
        new_tag_label_->SetBold();
        const Colour background = context_.options().GetColour(COLOUR_TAGS_BOX);  // that of the list beside it
        SetBackgroundAndTextColour(place, background);
        SetBackgroundAndTextColour(new_tag_label_, background);
        place->SetSizer(Column({Stretch(), new_tag_label_, Stretch()}));
        place->SetCanFocus(false);  // or Tab would stop there; each new child sets it again
        right_side = place;
    } else {
        right_side = parents_list_ = make_list();
    }

    left_input_ = new AutoCompleteDropdownTagsWrite(this, context_, [this](const Tags& tags) { EnterLeft(tags); },
                                                    LOCAL_FILE_SERVICE_KEY, service_.key,
                                                    {.spoken_name = siblings_ ? "old tags" : "child tags",
                                                     .expand_parents = !siblings_,
                                                     .typed_tag_first = siblings_,
                                                     .show_paste_button = true});
    right_input_ = new AutoCompleteDropdownTagsWrite(this, context_, [this](const Tags& tags) { EnterRight(tags); },
                                                     LOCAL_FILE_SERVICE_KEY, service_.key,
                                                     {.spoken_name = siblings_ ? "new tag" : "parent tags",
                                                      .expand_parents = !siblings_,
                                                      .show_paste_button = !siblings_});

    const auto get_text_row = [](AutoCompleteDropdown* input) { return input->GetTextCtrl()->GetContainingSizer(); };
    get_text_row(right_input_)->SetMinSize(-1, get_text_row(left_input_)->GetMinSize().y);  // beside a paste button

    auto* halves = new wxGridSizer(2);
    halves->Add(Column({Grow(left_list_), left_input_}), wxSizerFlags().Expand());
    halves->Add(Column({Grow(right_side), right_input_}), wxSizerFlags().Expand());
    return halves;
}

ListRow TagPairsPage::GetRow(const TagPair& pair) const {
    const ContentStatus status = editor_->pairs().GetStatus(pair).value_or(CONTENT_STATUS_CURRENT);
    ListRow row{{ConvertStatusToPrefix(status), status}, pair.first, pair.second};
    if (filler_->IsFilling()) {
        for (const ListCell& cell : row) cell.GetSortValue();  // or the first sort would make all keys at once
    }
    if (!siblings_) return row;
    const bool conflicts = left_tags_.contains(pair.first) && status != CONTENT_STATUS_PETITIONED;
    row.emplace_back(!conflicts                         ? ""
                     : status == CONTENT_STATUS_PENDING ? "CONFLICT: Will be rescinded on add."
                                                        : "CONFLICT: Will be petitioned/deleted on add.");
    return row;
}

void TagPairsPage::Load(const Tags& tags) {
    tasks_.Run(
        "read tag pairs",
        [&db = context_.db(), key = service_.key, siblings = siblings_] {
            auto loaded = siblings ? db.Read(action::tag_siblings, key) : db.Read(action::tag_parents, key);
            return EditedTagPairs(std::move(loaded[key]));
        },
        [this, tags](EditedTagPairs pairs) {
            editor_->pairs() = std::move(pairs);
            loaded_ = true;
            marked_pairs_.reset();
            status_->SetText(siblings_ ? "Tags on the left will be replaced by those on the right."
                                       : "Files with a tag on the left will also be given the tag on the right.\nAs an "
                                         "experiment, this panel will only display the 'current' pairs for those tags "
                                         "entered below.\nDeleting a pair does not take the tag from files again.");
            const auto num_pairs = static_cast<int64_t>(editor_->pairs().GetNumCurrent());
            count_->SetText(fmt::format("Starting with {}.{}", ToHumanCount(num_pairs, "pair"),
                                        num_pairs > 0 ? " To delete one, show it and double-click it." : ""));
            left_input_->Enable();
            right_input_->Enable();
            EnterLeft(tags);
            if (static_cast<wxNotebook*>(GetParent())->GetCurrentPage() == this) SetTagBoxFocus();
        });
}

// ---- the entered tags

void TagPairsPage::SetTagBoxFocus() {
    if (loaded_) (left_tags_.empty() ? left_input_ : right_input_)->SetFocus();
}

void TagPairsPage::EnterLeft(const Tags& tags) {
    if (!siblings_) {
        parents_list_->RemoveTags(tags);
    } else if (new_tag_ && tags.contains(*new_tag_)) {
        ClearRightTags();
    }
    left_list_->EnterTags(tags);
    UpdateList();
}

void TagPairsPage::EnterRight(const Tags& tags) {
    if (!siblings_) {
        left_list_->RemoveTags(tags);
        parents_list_->EnterTags(tags);
    } else if (tags.empty()) {
        ClearRightTags();
    } else {
        new_tag_ = *tags.begin();
        new_tag_label_->SetText(*new_tag_);
        left_list_->RemoveTags({*new_tag_});
    }
    UpdateList();
}

TagPairsPage::Tags TagPairsPage::GetRightTags() const {
    if (!siblings_) return parents_list_->GetTags();
    return new_tag_ ? Tags{*new_tag_} : Tags();
}

void TagPairsPage::ClearRightTags() {
    new_tag_.reset();
    siblings_ ? new_tag_label_->SetText("") : parents_list_->Clear();
}

bool TagPairsPage::HasUncommittedPair() const {
    return left_list_->HasValues() && !GetRightTags().empty();
}

// ---- the pairs

void TagPairsPage::UpdateList() {
    left_tags_ = left_list_->GetTags();
    Tags pertinent = GetRightTags();
    pertinent.insert(left_tags_.begin(), left_tags_.end());
    if (show_all_->GetValue()) {
        ShowAllPairs();
    } else {
        marked_pairs_.reset();
        filler_->Stop();
        list_->SetData(editor_->pairs().Find(pertinent));
    }
    list_panel_->UpdateButtons();
}

// There may be a million rows, so after the first time only those change that have, or had, a prefix or a note.
void TagPairsPage::ShowAllPairs() {
    const EditedTagPairs& pairs = editor_->pairs();
    std::vector<TagPair> marked = pairs.Find({});
    std::ranges::move(pairs.Find(left_tags_), std::back_inserter(marked));
    if (filler_->IsFilling()) {  // it calls this again when it is done
        std::ranges::move(marked, std::back_inserter(*marked_pairs_));
        return;
    }
    std::optional<std::vector<TagPair>> changed = std::exchange(marked_pairs_, marked);
    if (!changed) {
        return pairs.GetNumCurrent() > MAX_PAIRS_LISTED_AT_ONCE ? ListAllPairs() : list_->SetData(pairs.GetAll());
    }

    std::vector<TagPair> gone;
    std::ranges::copy_if(*changed, std::back_inserter(gone),
                         [&](const TagPair& pair) { return !pairs.GetStatus(pair); });
    if (!gone.empty()) list_->DeleteDatas(gone);
    const size_t count = list_->GetCount();
    list_->AddDatas(marked);
    std::ranges::move(marked, std::back_inserter(*changed));
    if (list_->UpdateDatas(*changed) || list_->GetCount() != count) list_->Sort();
}

void TagPairsPage::ListAllPairs() {
    const int sort_column = list_->GetSortIndicator();
    filler_->Start(
        [all = editor_->pairs().Find({}), current = editor_->pairs().GetCurrent(),
         by_right = sort_column == RIGHT_TAG_COLUMN, ascending = list_->IsAscendingSortIndicator()]() mutable {
            all.insert(all.end(), current->begin(), current->end());
            return SortPairs(all, by_right, ascending);
        },
        [this, sort_column] {
            if (sort_column != LEFT_TAG_COLUMN && sort_column != RIGHT_TAG_COLUMN) list_->Sort();
            ShowAllPairs();  // with what was edited meanwhile
        });
}

void TagPairsPage::AddEnteredPairs() {
    std::vector<TagPair> pairs;
    for (const std::string& right : GetRightTags()) {
        for (const std::string& left : left_tags_) pairs.emplace_back(left, right);
    }
    const auto is_known = [this](const TagPair& pair) { return editor_->pairs().GetStatus(pair).has_value(); };
    const bool had_known = std::ranges::any_of(pairs, is_known);
    editor_->AddPairs(pairs);
    if (had_known || std::ranges::any_of(pairs, is_known)) {  // what was refused stays, to be corrected
        left_list_->Clear();
        ClearRightTags();
    }
    UpdateList();
    SetTagBoxFocus();
}

void TagPairsPage::EnterSelectedPairs() {
    editor_->EnterPairs(list_->GetSelected());
    UpdateList();
}

void TagPairsPage::DropChanges() {
    editor_->pairs().DropChanges();
    UpdateList();
}

void TagPairsPage::ImportFromClipboard(bool add_only) {
    editor_->AddPairs(ParseTagPairs(GetClipboardLines()), add_only);
    UpdateList();
}

void TagPairsPage::ImportFromFile(bool add_only) {
    const auto path = ChooseFile(this, "Select the file to import.");
    if (!path) return;
    // The dialog is disabled meanwhile, so that it is not applied without the file's pairs.
    tasks_.Run(
        "read tag pairs from a file", [path = *path] { return ParseTagPairs(ReadFileLines(path)); },
        [this, add_only](const std::vector<TagPair>& pairs) {
            editor_->AddPairs(pairs, add_only);
            UpdateList();
        },
        {.disable = {GetTLP(this)}, .on_error = [this](std::exception_ptr error) {
             RunUnlessVetoed(this, [&] { std::rethrow_exception(error); });
         }});
}

void TagPairsPage::ExportToFile() {
    Bytes text(FormatTagPairs(list_->GetSelected()));
    if (const auto path = ChooseSaveFile(this, "Set the export path.", fmt::format("{}.txt", plural_)))
        tasks_.Run("export tag pairs", [path = *path, text = std::move(text)] { WriteFile(path, text); }, [] {});
}

// ---- the editor's questions

void TagPairsPage::Tell(const std::string& message) {
    ShowMessageBox(this, message);
}

bool TagPairsPage::Choose(const std::string& message, const std::string& yes_label, EnterKey enter_key) {
    return Confirm(this, message,
                   {.title = "Choose what to do.",
                    .yes_label = yes_label,
                    .no_label = "do nothing",
                    .focus_no = enter_key == EnterKey::DOES_NOTHING});
}

std::optional<std::string> TagPairsPage::AskReason(const std::string& message,
                                                   const std::vector<std::string>& suggestions) {
    return EnterText(this, message, {.suggestions = suggestions});
}

}  // namespace tarvel::client
