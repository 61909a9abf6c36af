#pragma once

#include <wx/panel.h>

#include "client/core/jobs/JobKey.h"
#include "client/gui/manage/tags/SuggestionLists.h"

// The sources of suggestions that a SuggestedTagsPanel holds. GUI thread only.
namespace tarvel::client {

template <class T>
class BetterChoice;
class ParseRootFileLookup;
class ScriptManagementControl;

class SuggestionPanel : public wxPanel {
public:
    // The file that is being tagged, or null if there are several. Called once at the start, and again whenever the
    // viewer shows another file.
    virtual void SetFile(const MediaResultPtr& /*file*/) {}
    virtual void TakeFocusForUser() = 0;

protected:
    SuggestionPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key)
        : wxPanel(parent), context_(context), service_key_(std::move(service_key)) {}

    GUIContext& context_;
    const ServiceKey service_key_;
    WindowTasks tasks_{this};
    uint64_t newest_request_ = 0;  // the answers to older requests are dropped
};

class FavouriteTagsPanel : public SuggestionPanel {
public:
    FavouriteTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key, SuggestionCallback on_activate);

    void TakeFocusForUser() override { FocusSuggestions(*list_); }

private:
    ListBoxTagsSuggestionsFavourites* list_;
};

// The tags that were last entered on the service, newest first.
class RecentTagsPanel : public SuggestionPanel {
public:
    RecentTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key, SuggestionCallback on_activate);

    void SetFile(const MediaResultPtr&) override { RefreshRecentTags(); }
    void TakeFocusForUser() override { FocusSuggestions(*list_); }

private:
    void RefreshRecentTags();

    ListBoxTagsSuggestionsFavourites* list_;
};

// The tags of other files that share tags with this one.
class RelatedTagsPanel : public SuggestionPanel {
public:
    RelatedTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key, SuggestionCallback on_activate);

    void SetFile(const MediaResultPtr& file) override;
    void TakeFocusForUser() override { FocusSuggestions(*list_); }

private:
    void FetchRelatedTags(int64_t budget_ms);

    ListBoxTagsSuggestionsRelated* list_;
    MediaResultPtr file_;
    bool searching_ = false;
    std::optional<int64_t> next_budget_ms_;  // of the search that waits for the running one
};

// The tags that a file lookup script finds for the file on the web.
class FileLookupScriptTagsPanel : public SuggestionPanel {
public:
    FileLookupScriptTagsPanel(wxWindow* parent, GUIContext& context, ServiceKey service_key,
                              SuggestionCallback on_activate);
    ~FileLookupScriptTagsPanel() override { CancelFetch(); }

    void SetFile(const MediaResultPtr& file) override;
    void TakeFocusForUser() override;

private:
    using ScriptPtr = std::shared_ptr<const ParseRootFileLookup>;

    void LoadScripts();
    void FetchTags();
    void CancelFetch();
    void ShowTags(const std::set<std::string>& tags);

    BetterChoice<ScriptPtr>* script_choice_;
    wxWindow* fetch_button_;
    ScriptManagementControl* script_control_;
    wxWindow* add_all_button_;
    ListBoxTagsSuggestionsFavourites* list_;
    MediaResultPtr file_;
    JobKeyPtr job_key_;
    bool have_fetched_ = false;
};

}  // namespace tarvel::client
