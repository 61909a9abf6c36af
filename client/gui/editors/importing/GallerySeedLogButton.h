#pragma once

#include "client/gui/editors/importing/GalleryLogAccess.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class GallerySeedLog;

// Opens the list of a gallery log; its right-click menu restarts a failed search, and exports and imports URLs.
//
// In a dialog and with `replace_log`, the list edits a duplicate, which is handed over on OK. Otherwise it works on the
// log itself. GUI thread only.
class GallerySeedLogButton : public BetterBitmapButton {
public:
    using LogPtr = std::shared_ptr<GallerySeedLog>;

    // `get_log` may return null; the button then does nothing.
    GallerySeedLogButton(wxWindow* parent, GUIContext& context, GalleryLogAccess access,
                         std::function<LogPtr()> get_log, std::function<void(LogPtr)> replace_log = {});

    void ShowMenu();

private:
    struct FoundURLs {
        std::vector<std::string> all;
        std::vector<std::string> not_in_log;
    };

    void ShowList();
    void ImportFromClipboard(const LogPtr& log);
    void ImportFromPng(const LogPtr& log);
    void ImportText(const LogPtr& log, std::function<std::string()> read_text);  // which runs on a worker
    void AskAndImport(const LogPtr& log, FoundURLs urls);
    WindowTasks::RunOptions ReportFailedImport();

    GUIContext& context_;
    const GalleryLogAccess access_;
    const std::function<LogPtr()> get_log_;
    const std::function<void(LogPtr)> replace_log_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
