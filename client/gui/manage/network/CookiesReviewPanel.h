#pragma once

#include <filesystem>

#include "client/downloader/domains/NetworkContext.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterListCtrlPanel;

// The base of the two panels that review cookies. It imports cookies.txt files.
class CookiesReviewPanel : public ReviewPanel {
public:
    // Reads the files on a worker, and stops at the first that cannot be read, of which it adds nothing.
    void ImportCookiesTxt(const std::vector<std::filesystem::path>& paths);

protected:
    // Imported cookies go into the session of `import_into`, or else each into the session of its own domain.
    CookiesReviewPanel(wxWindow* parent, GUIContext& context, std::optional<NetworkContext> import_into);

    void AddImportButton(BetterListCtrlPanel* panel);  // also accepts files that are dropped on the panel
    virtual void RefreshList() = 0;

    GUIContext& context_;
    NetworkSessionManager& sessions_;
    WindowTasks tasks_{this};

private:
    const std::optional<NetworkContext> import_into_;
};

}  // namespace tarvel::client
