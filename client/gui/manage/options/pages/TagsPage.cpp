#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"

namespace tarvel::client {
namespace {

const Choices<TagSortType> TAG_SORTS = {
    {"lexicographic (a-z)", SORT_BY_LEXICOGRAPHIC_ASC},
    {"lexicographic (z-a)", SORT_BY_LEXICOGRAPHIC_DESC},
    {"lexicographic (a-z) (group unnamespaced)", SORT_BY_LEXICOGRAPHIC_NAMESPACE_ASC},
    {"lexicographic (z-a) (group unnamespaced)", SORT_BY_LEXICOGRAPHIC_NAMESPACE_DESC},
    {"lexicographic (a-z) (ignore namespace)", SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_ASC},
    {"lexicographic (z-a) (ignore namespace)", SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_DESC},
    {"incidence (desc)", SORT_BY_INCIDENCE_DESC},
    {"incidence (asc)", SORT_BY_INCIDENCE_ASC},
    {"incidence (desc) (grouped by namespace)", SORT_BY_INCIDENCE_NAMESPACE_DESC},
    {"incidence (asc) (grouped by namespace)", SORT_BY_INCIDENCE_NAMESPACE_ASC},
};

wxWindow* MakeSearchServiceChoice(OptionGroup box, Choices<ServiceKey> services) {
    services.insert(services.begin(), {"all known tags", COMBINED_TAG_SERVICE_KEY});
    const ServiceKey stored(box.options().GetKey("default_tag_service_search_page"));
    return box.Bind(
        new BetterChoice<ServiceKey>(box.window(), services, stored),
        [](ClientOptions& options, const ServiceKey& key) { options.SetKey("default_tag_service_search_page", key); });
}

void AddGeneralOptions(OptionGroup box) {
    Choices<ServiceKey> services;
    for (const KnownService& service : box.context().services().GetKnownServices({LOCAL_TAG, TAG_REPOSITORY}))
        services.emplace_back(service.name, service.key);
    box.Rows({
        {"Default tag service in manage tag dialogs: ", box.Choice(&LegacyOptions::default_tag_repository, services)},
        {"Default tag service in search pages: ", MakeSearchServiceChoice(box, services)},
        {"Default tag sort: ", box.Choice(&LegacyOptions::default_tag_sort, TAG_SORTS)},
        {"By default, search non-local tags in write-autocomplete: ",
         box.Tick(&LegacyOptions::show_all_tags_in_autocomplete)},
        {"By default, select the first tag result with actual count in write-autocomplete: ",
         box.Tick("ac_select_first_with_count")},
        {"Suggest all parents for all services: ", box.Tick("apply_all_parents_to_all_services")},
        {"Apply all siblings to all services (local siblings have precedence): ",
         box.Tick("apply_all_siblings_to_all_services")},
    });
}

void AddFavouriteTags(OptionGroup box) {
    box.Note("These tags will appear in your tag autocomplete results area, under the 'favourites' tab.");
    auto* list = new ListBoxTagsStringsAddRemove(box.window(), box.context());
    list->SetTags(box.options().GetStringList("favourite_tags"));
    auto* input = new AutoCompleteDropdownTagsWrite(
        box.window(), box.context(), [list](const auto& tags) { list->AddTags(tags); }, LOCAL_FILE_SERVICE_KEY,
        COMBINED_TAG_SERVICE_KEY, {.show_paste_button = true, .on_tag_service_changed = [list](const ServiceKey& key) {
                                       list->SetTagServiceKey(key);
                                   }});
    box.Add(Grow(Row({Grow(list), Grow(Column({input}))})));
    box.OnCommit([list](ClientOptions& options) {
        const auto tags = list->GetTags();
        options.SetStringList("favourite_tags", {tags.begin(), tags.end()});
    });
}

}  // namespace

void FillTagsPage(OptionGroup page) {
    AddGeneralOptions(page.Box("general tag options"));
    AddFavouriteTags(page.GrowingBox("favourite tags"));
}

}  // namespace tarvel::client
