#include "client/gui/widgets/tags/AutoCompleteDropdownTags.h"

#include <fmt/format.h>
#include <gtk/gtk.h>

#include "client/core/Topics.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"

namespace tarvel::client {

namespace {

void AppendServiceKeys(std::vector<ServiceKey>& keys, const ServicesManager& services, ServiceType type) {
    for (const KnownService& service : services.GetKnownServices({type})) keys.push_back(service.key);
}

void ShowDomainMenu(wxWindow* window, const ServicesManager& services, std::string_view kind,
                    const std::vector<ServiceKey>& keys, const std::function<void(const ServiceKey&)>& choose) {
    wxMenu* menu = CreateMenu();
    for (const ServiceKey& key : keys) {
        const std::string name = services.GetName(key);
        AppendMenuItem(menu, name, fmt::format("Change the current {} domain to {}.", kind, name),
                       [choose, key] { choose(key); });
    }
    ShowPopupMenu(window, menu);
}

// A long name ends in "…" where there is no room for it. Otherwise it would widen all that is above and below the
// button.
void SetServiceName(BetterButton* button, std::string_view name) {
    constexpr int MAX_LENGTH = 20;  // that the button insists on, in characters
    button->SetMinSize(wxDefaultSize);
    button->SetText(name);
    const int max_width = MAX_LENGTH * button->GetCharWidth();
    const bool is_long = button->GetBestSize().x > max_width;
    SetToolTipText(button, is_long ? name : "");
    if (!is_long) return;
    button->SetMinSize({max_width, -1});
    GtkWidget* label = gtk_bin_get_child(GTK_BIN(button->GetHandle()));
    if (GTK_IS_LABEL(label)) gtk_label_set_ellipsize(GTK_LABEL(label), PANGO_ELLIPSIZE_END);
}

}  // namespace

AutoCompleteDropdownTags::AutoCompleteDropdownTags(wxWindow* parent, GUIContext& context, ServiceKey file_service_key,
                                                   ServiceKey tag_service_key, bool allow_all_known_files)
    : AutoCompleteDropdown(parent, context),
      file_service_key_(std::move(file_service_key)),
      tag_service_key_(std::move(tag_service_key)),
      allow_all_known_files_(allow_all_known_files) {}

void AutoCompleteDropdownTags::InitDomainsAndLists(ListBoxTagsAC* search_results_list, ListBoxTagsAC* favourites_list) {
    favourites_list_ = favourites_list;
    file_repo_button_ = new BetterButton(dropdown_window_, "file domain", [this] { FileButtonHit(); });
    tag_repo_button_ = new BetterButton(dropdown_window_, "tag domain", [this] { TagButtonHit(); });
    UpdateDomainButtons();
    AddButtonPair(file_repo_button_, tag_repo_button_);
    Init(search_results_list, favourites_list);

    RefreshFavouriteTags();
    tasks_.Subscribe(topic::notify_new_favourite_tags, [this] { RefreshFavouriteTags(); });
    tasks_.Subscribe(topic::notify_new_services_gui, [this] { NotifyNewServices(); });
    tasks_.Subscribe(topic::notify_new_siblings_gui, [this] { SetListDirty(); });
}

void AutoCompleteDropdownTags::SetFileService(const ServiceKey& file_service_key) {
    if (file_service_key == COMBINED_FILE_SERVICE_KEY && tag_service_key_ == COMBINED_TAG_SERVICE_KEY) {
        SetTagService(context_.services().GetKnownServices({LOCAL_TAG}).at(0).key);
    }
    file_service_key_ = file_service_key;
    UpdateDomainButtons();
    SetListDirty();
    FileServiceChanged();
}

void AutoCompleteDropdownTags::SetTagService(const ServiceKey& tag_service_key) {
    if (tag_service_key == COMBINED_TAG_SERVICE_KEY && file_service_key_ == COMBINED_FILE_SERVICE_KEY) {
        SetFileService(LOCAL_FILE_SERVICE_KEY);
    }
    tag_service_key_ = tag_service_key;
    GetSearchResultsList()->SetTagService(tag_service_key);
    favourites_list_->SetTagService(tag_service_key);
    RefreshFavouriteTags();  // with the parents of this service
    UpdateDomainButtons();
    SetListDirty();
    TagServiceChanged();
}

void AutoCompleteDropdownTags::RefreshFavouriteTags() {
    favourites_list_->SetPredicates(GetFavouritePredicates());
}

Predicates AutoCompleteDropdownTags::GetFavouritePredicates() const {
    std::vector<std::string> tags = context_.options().GetStringList("favourite_tags");
    std::ranges::sort(tags);
    Predicates predicates;
    for (std::string& tag : tags) predicates.emplace_back(PREDICATE_TYPE_TAG, std::move(tag));
    return predicates;
}

AutocompleteRequest AutoCompleteDropdownTags::MakeRequest(AutocompleteEntry entry, JobKeyPtr job_key) const {
    return {.entry = std::move(entry),
            .file_service_key = file_service_key_,
            .tag_service_key = tag_service_key_,
            .exact_match_threshold = context_.options().GetNoneableInteger("autocomplete_exact_match_threshold"),
            .cache = cache_,
            .job_key = std::move(job_key)};
}

void AutoCompleteDropdownTags::NotifyNewServices() {
    if (!context_.services().ServiceExists(file_service_key_)) SetFileService(LOCAL_FILE_SERVICE_KEY);
    if (!context_.services().ServiceExists(tag_service_key_)) SetTagService(COMBINED_TAG_SERVICE_KEY);
    UpdateDomainButtons();
}

void AutoCompleteDropdownTags::UpdateDomainButtons() {
    for (auto [button, key] :
         {std::pair(file_repo_button_, &file_service_key_), std::pair(tag_repo_button_, &tag_service_key_)}) {
        const auto service = context_.services().FindKnownService(*key);
        SetServiceName(button, service ? service->name : "unknown service");
    }
    dropdown_window_->Layout();
}

void AutoCompleteDropdownTags::FileButtonHit() {
    const bool advanced_mode = context_.options().GetBoolean("advanced_mode");
    std::vector<ServiceKey> keys{LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY};
    if (advanced_mode) keys.push_back(COMBINED_LOCAL_FILE_SERVICE_KEY);
    AppendServiceKeys(keys, context_.services(), FILE_REPOSITORY);
    if (advanced_mode && allow_all_known_files_) keys.push_back(COMBINED_FILE_SERVICE_KEY);
    ShowDomainMenu(this, context_.services(), "file", keys, [this](const ServiceKey& key) { SetFileService(key); });
}

void AutoCompleteDropdownTags::TagButtonHit() {
    std::vector<ServiceKey> keys;
    for (ServiceType type : {LOCAL_TAG, TAG_REPOSITORY}) AppendServiceKeys(keys, context_.services(), type);
    keys.push_back(COMBINED_TAG_SERVICE_KEY);
    ShowDomainMenu(this, context_.services(), "tag", keys, [this](const ServiceKey& key) { SetTagService(key); });
}

}  // namespace tarvel::client
