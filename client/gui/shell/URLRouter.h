#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "client/controller/sessions/GUISession.h"
#include "client/http/PagesAccess.h"

namespace tarvel {
class RepeatingJob;
}

namespace tarvel::client {

class FrameGUI;

// Sends URLs that are dropped on the main window, copied to the clipboard or given to the client API to a downloader
// page, which it opens if need be. GUI thread only.
class URLRouter {
public:
    using URLImport = PagesAccess::URLImport;
    using URLImportResult = PagesAccess::URLImportResult;

    explicit URLRouter(FrameGUI& frame) : frame_(frame) {}

    void ImportURLFromDragAndDrop(const std::string& text);     // may hold several; shows errors as popups
    URLImportResult ImportURLFromAPI(const URLImport& import);  // throws as PagesAccess says

    // Pages with the URLs that still wait for the window to be restored, for the stored session. They stay the same
    // until then: each change of a session costs one of its backups.
    PageTuples GetWaitingPages() const;

    // Call when an option of the clipboard watcher has changed. It looks at the current text again.
    void RestartClipboardWatcher();
    void REPEATINGClipboardWatcher();

private:
    struct Allowed {
        bool watchers = true;
        bool other_recognised_urls = true;
        bool unrecognised_urls = true;
    };

    struct WaitingImport {
        URLImport import;
        Allowed allowed;
    };

    // Nullopt for a URL of a kind that is not allowed.
    std::optional<URLImportResult> ImportURL(const URLImport& import, const Allowed& allowed);
    void WaitForWindow(const URLImport& import, const Allowed& allowed, bool watch);
    void ImportWaiting();
    void StopClipboardWatcher();
    void ImportWatchedText(const std::string& text, const Allowed& allowed);

    FrameGUI& frame_;
    std::vector<WaitingImport> waiting_;
    std::map<std::pair<bool, std::optional<std::string>>, ManagementControllerPtr> waiting_pages_;  // with their URLs
    std::shared_ptr<RepeatingJob> clipboard_watcher_;
    std::string last_clipboard_watched_text_;
    bool is_reading_clipboard_ = false;
};

}  // namespace tarvel::client
