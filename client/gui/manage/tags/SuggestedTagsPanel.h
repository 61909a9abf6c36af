#pragma once

#include <map>

#include "client/gui/manage/tags/SuggestionPanels.h"

namespace tarvel::client {

class BetterNotebook;

// The left side of a page of "manage tags": those of the favourite, related, looked-up and recent tags that the options
// ask for, in a notebook or side by side. It hides itself if there are none. GUI thread only.
class SuggestedTagsPanel : public wxPanel {
public:
    SuggestedTagsPanel(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, size_t num_files,
                       const SuggestionCallback& on_activate);

    void SetMedia(const std::vector<MediaPtr>& files);  // call it at the start too

    // Shows and focuses the panel that the command names, if it exists. Returns false for any other command.
    bool TakeFocusForUser(const std::string& command);

private:
    BetterNotebook* notebook_ = nullptr;              // null side by side
    std::map<std::string, SuggestionPanel*> panels_;  // by command; null for those that are not offered
};

}  // namespace tarvel::client
