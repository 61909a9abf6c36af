#pragma once

#include "client/gui/widgets/tags/AutoCompleteDropdown.h"

namespace tarvel::client {

class BetterButton;

// An autocomplete over a file domain and a tag domain, with a button for each and a list of favourite tags. The domains
// are never "all known files" and "all known tags" at once.
class AutoCompleteDropdownTags : public AutoCompleteDropdown {
public:
    const ServiceKey& GetFileServiceKey() const { return file_service_key_; }
    const ServiceKey& GetTagServiceKey() const { return tag_service_key_; }
    void SetFileService(const ServiceKey& file_service_key);
    void SetTagService(const ServiceKey& tag_service_key);
    void RefreshFavouriteTags();

protected:
    AutoCompleteDropdownTags(wxWindow* parent, GUIContext& context, ServiceKey file_service_key,
                             ServiceKey tag_service_key, bool allow_all_known_files);

    // Adds the domain buttons and two lists of the class below whatever the dropdown holds, and starts the first fetch.
    template <class List>
    void InitLists() {
        auto make_list = [this] {
            return new List(
                dropdown_notebook_, context_,
                [this](Predicates predicates, bool shift_down) { BroadcastChoices(std::move(predicates), shift_down); },
                tag_service_key_, list_height_num_chars_);
        };
        List* search_results_list = make_list();
        InitDomainsAndLists(search_results_list, make_list());
    }

    virtual void FileServiceChanged() {}
    virtual void TagServiceChanged() {}
    virtual Predicates GetFavouritePredicates() const;

    AutocompleteRequest MakeRequest(AutocompleteEntry entry, JobKeyPtr job_key) const;

private:
    void InitDomainsAndLists(ListBoxTagsAC* search_results_list, ListBoxTagsAC* favourites_list);
    void NotifyNewServices();  // leaves a domain that was deleted
    void UpdateDomainButtons();
    void FileButtonHit();
    void TagButtonHit();

    ServiceKey file_service_key_, tag_service_key_;
    const bool allow_all_known_files_;
    BetterButton* file_repo_button_ = nullptr;
    BetterButton* tag_repo_button_ = nullptr;
    ListBoxTagsAC* favourites_list_ = nullptr;
};

}  // namespace tarvel::client
