#pragma once

#include "client/downloader/importers/WatcherImport.h"
#include "client/gui/pages/sidebars/ImporterReviewPanel.h"

namespace tarvel::client {

class CheckerOptionsButton;
class TextCtrl;

// Shows one watcher of a watcher page: its file queue, its checker, and its options.
class WatcherReviewPanel final : public ImporterReviewPanel {
public:
    WatcherReviewPanel(wxWindow* parent, GUIContext& context, Bytes page_key, std::string_view title = "watcher");

    void SetWatcher(WatcherImportPtr watcher);  // may be null
    void PauseChecking();

private:
    wxWindow* MakeCheckerBox();
    void CheckNow();
    void ShowStatus() override;

    WatcherImportPtr watcher_;
    BetterStaticText* subject_;
    TextCtrl* url_;
    BetterStaticText* file_velocity_;
    wxBitmapButton* pause_checking_;
    BetterStaticText* watcher_status_;
    wxWindow* check_now_;
    CheckerOptionsButton* checker_options_;
};

// What the checker does, or else what it waits for.
std::string GetCheckerStatusText(const WatcherImport::Status& status);

}  // namespace tarvel::client
