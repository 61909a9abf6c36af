#pragma once

#include "client/gui/editors/sites/DownloaderObjects.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// Collects the definitions of a downloader and exports them as one PNG file. It only reads the engine's managers.
class DownloaderExportPanel : public ReviewPanel {
public:
    DownloaderExportPanel(wxWindow* parent, NetworkEngine& engine);

private:
    // Offers those that are not listed yet. Cancelling throws a veto without text.
    template <class Pointer>
    std::vector<Pointer> Choose(const char* title, const std::vector<Pointer>& candidates);
    void Add(const DownloaderObjects& objects);

    void AddGUGs();
    bool AddDomainMetadata(const std::set<std::string>& domains);  // false if there is nothing to tell
    void Export();

    NetworkEngine& engine_;
    BetterListCtrl<DownloaderObject>* list_;
};

}  // namespace tarvel::client
