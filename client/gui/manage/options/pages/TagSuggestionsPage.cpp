#include "client/core/services/ServicesManager.h"
#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "client/gui/widgets/tags/ListBoxTagsStrings.h"

namespace tarvel::client {
namespace {

using NameChoice = BetterChoice<std::optional<std::string>>;

// The favourites of each service that has been shown. The others keep what is stored.
struct ShownFavourites {
    std::map<ServiceKey, std::set<std::string>> by_service;
    std::optional<ServiceKey> current;

    void Remember(const ListBoxTagsStrings& list) {
        const auto tags = list.GetTags();
        if (current) by_service[*current] = {tags.begin(), tags.end()};
    }
};

void FillFavouritesTab(OptionGroup tab) {
    auto* services = new BetterChoice<ServiceKey>(tab.window());
    for (ServiceType type : {LOCAL_TAG, TAG_REPOSITORY}) {
        for (const KnownService& service : tab.context().services().GetKnownServices({type}))
            services->Append(service.name, service.key);
    }
    auto* list = new ListBoxTagsStringsAddRemove(tab.window(), tab.context());
    auto* input = new AutoCompleteDropdownTagsWrite(
        tab.window(), tab.context(), [list](const auto& tags) { list->AddTags(tags); }, LOCAL_FILE_SERVICE_KEY,
        COMBINED_TAG_SERVICE_KEY, {.show_paste_button = true});
    tab.Add(services);
    tab.Add(Grow(Row({Grow(list), Grow(Column({input}))})));

    const auto shown = std::make_shared<ShownFavourites>();
    const auto show_service = [=] {
        shown->Remember(*list);
        shown->current = services->FindValue();
        if (!shown->current) return;
        const ServiceKey& key = *shown->current;
        list->SetTags(shown->by_service.try_emplace(key, tab.options().GetSuggestedTagsFavourites(key)).first->second);
        list->SetTagServiceKey(key);
        input->SetTagService(key);
    };
    services->OnChange(show_service);
    show_service();

    tab.OnCommit([shown, list](ClientOptions& options) {
        shown->Remember(*list);
        for (const auto& [key, tags] : shown->by_service) {
            if (tags != options.GetSuggestedTagsFavourites(key)) options.SetSuggestedTagsFavourites(key, tags);
        }
    });
}

void FillRelatedTab(OptionGroup tab) {
    tab.Note(
        "This will search the database for statistically related tags based on what your focused file already has.");
    tab.Rows({
        {"Show related tags on single-file manage tags windows: ", tab.Tick("show_related_tags")},
        {"Initial search duration (ms): ", tab.Spin("related_tags_search_1_duration_ms", 50, 60000)},
        {"Medium search duration (ms): ", tab.Spin("related_tags_search_2_duration_ms", 50, 60000)},
        {"Thorough search duration (ms): ", tab.Spin("related_tags_search_3_duration_ms", 50, 60000)},
    });
}

wxWindow* MakeScriptChoice(OptionGroup tab) {
    const auto stored = tab.options().GetNoneableString("favourite_file_lookup_script");
    auto* choice = new NameChoice(tab.window(), {{stored.value_or(""), stored}});
    tab.ReadStoredNames(SERIALISABLE_TYPE_PARSE_ROOT_FILE_LOOKUP, [choice, stored](const std::set<std::string>& names) {
        choice->SetChoices({});
        for (const std::string& name : names) choice->Append(name, name);
        choice->SetValue(stored);
    });
    tab.OnCommit([choice](ClientOptions& options) {
        options.SetNoneableString("favourite_file_lookup_script", choice->FindValue().value_or(std::nullopt));
    });
    return choice;
}

void FillScriptsTab(OptionGroup tab) {
    tab.Rows({
        {"Show file lookup scripts on single-file manage tags windows: ", tab.Tick("show_file_lookup_script_tags")},
        {"Favourite file lookup script: ", MakeScriptChoice(tab)},
    });
}

void FillRecentTab(OptionGroup tab) {
    tab.Rows({{"number of recent tags to show",
               tab.NoneableSpin("num_recent_tags", {.none_phrase = "do not show", .min = 1})}});
}

wxWindow* MakeLayoutChoice(OptionGroup box) {
    auto* choice = new NameChoice(box.window(), {{"notebook", "notebook"}, {"side-by-side", "columns"}},
                                  box.options().GetNoneableString("suggested_tags_layout"));
    return box.Bind(choice, [](ClientOptions& options, auto layout) {
        options.SetNoneableString("suggested_tags_layout", layout);
    });
}

}  // namespace

void FillTagSuggestionsPage(OptionGroup page) {
    OptionGroup box = page.GrowingBox("suggested tags");
    box.Note(
        "The manage tags dialog can provide several kinds of tag suggestions. For simplicity, most are turned off by "
        "default.",
        860);
    box.Rows({
        {"Width of suggested tags columns: ", box.Spin("suggested_tags_width", 20, 65535)},
        {"Column layout: ", MakeLayoutChoice(box)},
    });

    auto* notebook = new BetterNotebook(box.window());
    box.Add(Grow(notebook));
    box.AddTab(notebook, "favourites", FillFavouritesTab);
    box.AddTab(notebook, "related", FillRelatedTab);
    box.AddTab(notebook, "file lookup scripts", FillScriptsTab);
    box.AddTab(notebook, "recent", FillRecentTab);
}

}  // namespace tarvel::client
