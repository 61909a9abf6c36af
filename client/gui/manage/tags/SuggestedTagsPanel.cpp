#include "client/gui/manage/tags/SuggestedTagsPanel.h"

#include <gtk/gtk.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

SuggestedTagsPanel::SuggestedTagsPanel(wxWindow* parent, GUIContext& context, const ServiceKey& service_key,
                                       size_t num_files, const SuggestionCallback& on_activate)
    : wxPanel(parent) {
    const ClientOptions& options = context.options();
    auto* row = Row();
    if (options.GetNoneableString("suggested_tags_layout") != "columns") {
        notebook_ = new BetterNotebook(this);
        gtk_notebook_set_scrollable(GTK_NOTEBOOK(notebook_->GetHandle()), false);  // wide enough to show all tabs
        AddToSizer(row, Grow(notebook_));
    }

    bool any_offered = false;
    const auto offer = [&]<class Panel>(std::type_identity<Panel>, const char* name, const char* command, bool wanted) {
        SuggestionPanel*& panel = panels_[command];
        if (!wanted) return;
        any_offered = true;
        panel = new Panel(notebook_ ? static_cast<wxWindow*>(notebook_) : this, context, service_key, on_activate);
        if (notebook_) {
            notebook_->AppendPage(panel, name);
        } else {
            AddToSizer(row, Grow(panel));
        }
    };
    offer(std::type_identity<FavouriteTagsPanel>(), "favourites", "show_and_focus_manage_tags_favourite_tags",
          !options.GetSuggestedTagsFavourites(service_key).empty());
    offer(std::type_identity<RelatedTagsPanel>(), "related", "show_and_focus_manage_tags_related_tags",
          num_files == 1 && options.GetBoolean("show_related_tags"));
    offer(std::type_identity<FileLookupScriptTagsPanel>(), "file lookup scripts",
          "show_and_focus_manage_tags_file_lookup_script_tags",
          num_files == 1 && options.GetBoolean("show_file_lookup_script_tags"));
    offer(std::type_identity<RecentTagsPanel>(), "recent", "show_and_focus_manage_tags_recent_tags",
          options.GetNoneableInteger("num_recent_tags").has_value());

    SetSizer(row);
    Show(any_offered);
}

void SuggestedTagsPanel::SetMedia(const std::vector<MediaPtr>& files) {
    const MediaResultPtr file = files.size() == 1 ? files[0]->GetDisplayMedia().GetMediaResult() : nullptr;
    for (const auto& [command, panel] : panels_) {
        if (panel) panel->SetFile(file);
    }
}

bool SuggestedTagsPanel::TakeFocusForUser(const std::string& command) {
    const auto found = panels_.find(command);
    if (found == panels_.end()) return false;
    if (SuggestionPanel* panel = found->second) {
        if (notebook_) notebook_->SelectPage(panel);
        panel->TakeFocusForUser();
    }
    return true;
}

}  // namespace tarvel::client
