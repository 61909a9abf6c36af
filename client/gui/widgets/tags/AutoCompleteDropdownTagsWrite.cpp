#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"

#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/toolkit/SpokenNames.h"
#include "client/media/search/TagPredicates.h"
#include "foundation/base/text/ComposeText.h"
#include "foundation/base/text/Tags.h"

namespace tarvel::client {

namespace {

ServiceKey ChooseFileDomain(GUIContext& context, const ServiceKey& suggested, const ServiceKey& tag_service_key) {
    if (context.services().GetServiceType(tag_service_key) == LOCAL_TAG) return LOCAL_FILE_SERVICE_KEY;
    if (tag_service_key == COMBINED_TAG_SERVICE_KEY) {
        return suggested == COMBINED_FILE_SERVICE_KEY ? LOCAL_FILE_SERVICE_KEY : suggested;
    }
    return context.legacy_options().Load()->show_all_tags_in_autocomplete ? COMBINED_FILE_SERVICE_KEY : suggested;
}

}  // namespace

AutoCompleteDropdownTagsWrite::AutoCompleteDropdownTagsWrite(wxWindow* parent, GUIContext& context,
                                                             ChosenTagsCallback on_chosen_tags,
                                                             const ServiceKey& file_service_key,
                                                             const ServiceKey& tag_service_key,
                                                             AutoCompleteWriteOptions options)
    : AutoCompleteDropdownTags(parent, context, ChooseFileDomain(context, file_service_key, tag_service_key),
                               tag_service_key, true),
      on_chosen_tags_(std::move(on_chosen_tags)),
      options_(std::move(options)) {
    if (options_.show_paste_button) {
        AddToSizer(text_sizer_, new BetterBitmapButton(
                                    this, GlobalBMPs::paste, [this] { Paste(); },
                                    "Paste from the clipboard and quick-enter as if you had typed. This can take "
                                    "multiple newline-separated tags."));
    }
    SetSpokenName(GetTextCtrl(), options_.spoken_name);
    InitLists<ListBoxTagsACWrite>();
}

void AutoCompleteDropdownTagsWrite::DoBroadcastChoices(Predicates predicates, bool) {
    const std::set<std::string> tags = GetTagsOfTerms(ToTerms(predicates));
    ClearInput();  // first, because the callback may close the window
    if (!tags.empty()) on_chosen_tags_(tags);
}

AutoCompleteDropdown::Fetch AutoCompleteDropdownTagsWrite::MakeResultsFetch(JobKeyPtr job_key) {
    AutocompleteRequest request = MakeRequest(ParseSearchText(), std::move(job_key));
    if (AutocompleteEntry& entry = request.entry; options_.typed_tag_first && entry.sibling_predicate) {
        std::swap(entry.entry_predicate, *entry.sibling_predicate);  // the order in the list
    }
    const TagParentsManager* parents = options_.expand_parents ? &context_.tag_parents() : nullptr;

    Fetch fetch;
    InsertStaticPredicatesForWrite(fetch.stubs, request.entry, request.tag_service_key, parents);
    fetch.work = [&context = context_, request = std::move(request), parents] {
        AutocompleteAnswer answer = WriteFetch(context.db(), context.tag_siblings(), request);
        InsertStaticPredicatesForWrite(answer.matches, request.entry, request.tag_service_key, parents);
        return answer;
    };
    return fetch;
}

bool AutoCompleteDropdownTagsWrite::ShouldTakeResponsibilityForEnter() const {
    return IsResultsPageShowing() && (GetText().empty() || IsListStale());
}

void AutoCompleteDropdownTagsWrite::TakeResponsibilityForEnter(bool shift_down) {
    if (GetText().empty()) {
        if (options_.on_null_entry) options_.on_null_entry();
    } else if (const auto predicate = ParseSearchText().GetTypedPredicate()) {
        BroadcastChoices({*predicate}, shift_down);
    }
}

void AutoCompleteDropdownTagsWrite::TagServiceChanged() {
    if (options_.on_tag_service_changed) options_.on_tag_service_changed(GetTagServiceKey());
}

Predicates AutoCompleteDropdownTagsWrite::GetFavouritePredicates() const {
    return ExpandPredicates(context_.tag_parents(), GetTagServiceKey(),
                            AutoCompleteDropdownTags::GetFavouritePredicates());
}

AutocompleteEntry AutoCompleteDropdownTagsWrite::ParseSearchText() const {
    return ParseWriteEntry(ComposeText(GetText()), GetTagServiceKey(), context_.tag_siblings());
}

void AutoCompleteDropdownTagsWrite::EnterPastedLines(const std::vector<std::string>& lines) {
    if (options_.on_paste_lines) return options_.on_paste_lines(lines);
    Predicates predicates;
    for (const std::string& tag : CleanTags(lines)) {
        if (tag != "*") predicates.emplace_back(PREDICATE_TYPE_TAG, tag);
    }
    BroadcastChoices(std::move(predicates));
}

void AutoCompleteDropdownTagsWrite::Paste() {
    std::vector<std::string> lines;
    try {
        lines = DeserialiseNewlinedTexts(ComposeText(GetClipboardText()));
    } catch (const DataMissing& error) {
        return ShowMessageBox(this, error.what());
    } catch (const std::exception&) {
        ShowMessageBox(this, "I could not understand what was in the clipboard");
        throw;
    }
    EnterPastedLines(lines);
}

}  // namespace tarvel::client
