#include "client/gui/shell/URLRouter.h"

#include <fmt/format.h>

#include "client/controller/sessions/CreateManagementController.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/downloader/importers/URLsImport.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/sidebars/ManagementPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/SessionKeeper.h"
#include "client/gui/widgets/windows/Clipboard.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/RepeatingJob.h"

namespace tarvel::client {

std::optional<URLRouter::URLImportResult> URLRouter::ImportURL(const URLImport& import, const Allowed& allowed) {
    const NetworkDomainManager& domains = frame_.context().domain_manager();
    const std::string url = domains.NormaliseURL(import.url);
    const auto [type, name, can_parse] = domains.GetURLParseCapability(url);
    if (!can_parse && (type == URL_TYPE_GALLERY || type == URL_TYPE_POST || type == URL_TYPE_WATCHABLE)) {
        throw URLClassException(fmt::format(
            "This URL was recognised as a \"{}\" but this URL class does not yet have a parsing script linked to "
            "it!\n\n"
            "Since this URL cannot be parsed, a downloader cannot be created for it! Please check your url class links "
            "under the 'networking' menu.",
            name));
    }
    const bool is_other_recognised = type == URL_TYPE_FILE || type == URL_TYPE_POST || type == URL_TYPE_GALLERY;
    const bool watch = type == URL_TYPE_WATCHABLE && allowed.watchers;
    const bool download = (type == URL_TYPE_UNKNOWN && allowed.unrecognised_urls) ||
                          (is_other_recognised && allowed.other_recognised_urls);
    if (!watch && !download) return std::nullopt;

    // While the window is minimised no page is made, so the functions that get or make one only get it.
    PagesNotebook& notebook = frame_.notebook();
    const auto get_page = watch ? &PagesNotebook::GetOrMakeMultipleWatcherPage : &PagesNotebook::GetOrMakeURLImportPage;
    Page* page =
        (notebook.*get_page)(import.destination_page_name, import.destination_page_key, import.show_destination_page);
    if (!page && frame_.IsIconized()) {
        WaitForWindow(import, allowed, watch);
        return URLImportResult{url,
                               fmt::format("\"{}\" URL was accepted, but it needed a new page and the client is {} "
                                           "minimized. It is queued to be added once the client is restored.",
                                           name, watch ? "current" : "currently")};
    }
    if (!page) {
        throw DataMissing(fmt::format(
            "\"{}\" URL was accepted but not added successfully--could not find/generate a new downloader page for it.",
            name));
    }
    if (import.show_destination_page) notebook.ShowPage(page);
    page->GetManagementPanel()->PendURL(url, import.service_keys_to_tags);
    return URLImportResult{url, fmt::format("\"{}\" URL added successfully.", name)};
}

void URLRouter::WaitForWindow(const URLImport& import, const Allowed& allowed, bool watch) {
    const ClientOptions& options = frame_.context().options();
    ManagementControllerPtr& page = waiting_pages_[{watch, import.destination_page_name}];
    if (watch) {
        if (!page) page = CreateManagementControllerImportMultipleWatcher(options, import.destination_page_name);
        page->GetVariable<MultipleWatcherImport>("multiple_watcher_import")
            ->AddURL(import.url, import.service_keys_to_tags);
    } else {
        if (!page) page = CreateManagementControllerImportURLs(options, import.destination_page_name);
        page->GetVariable<URLsImport>("urls_import")->PendURLs({import.url}, import.service_keys_to_tags);
    }
    waiting_.push_back({import, allowed});
    if (waiting_.size() == 1) frame_.tasks().CallLater(10, "import URLs", [this] { ImportWaiting(); });
}

void URLRouter::ImportWaiting() {
    if (frame_.IsIconized()) {
        frame_.tasks().CallLater(10, "import URLs", [this] { ImportWaiting(); });
        return;
    }
    waiting_pages_.clear();
    for (const WaitingImport& waiting : std::exchange(waiting_, {})) {
        ReportErrors([&] { ImportURL(waiting.import, waiting.allowed); });
    }
}

PageTuples URLRouter::GetWaitingPages() const {
    PageTuples tuples;
    for (const auto& [kind, page] : waiting_pages_) tuples.push_back({page});
    return tuples;
}

void URLRouter::ImportURLFromDragAndDrop(const std::string& text) {
    std::vector<std::string> urls = SplitPastedURLs(DeserialiseNewlinedTexts(text));
    std::erase_if(urls, [](const std::string& url) { return !IsWebURL(url); });
    if (urls.empty()) urls.emplace_back(Trim(text));  // the error says what it lacks
    frame_.session_keeper().WhenLoaded([this, urls] {
        for (const std::string& url : urls) {
            try {
                ImportURL({.url = url, .show_destination_page = true}, {});
            } catch (const URLClassException&) {
                ShowException();  // the others may be of another kind
            }
        }
    });
}

URLRouter::URLImportResult URLRouter::ImportURLFromAPI(const URLImport& import) {
    try {
        if (auto result = ImportURL(import, {})) return *result;
        throw DataMissing("No downloader page takes this kind of URL.");
    } catch (const URLClassException&) {
        throw;
    } catch (const ShutdownException&) {
        throw;
    } catch (const std::exception& error) {
        PrintException();
        throw InsufficientCredentialsException(error.what());
    }
}

void URLRouter::RestartClipboardWatcher() {
    last_clipboard_watched_text_.clear();
    if (clipboard_watcher_ || !frame_.IsSessionLoaded()) return;
    clipboard_watcher_ =
        frame_.tasks().CallRepeating(1, 1, "clipboard watcher", [this] { REPEATINGClipboardWatcher(); });
}

void URLRouter::StopClipboardWatcher() {
    if (clipboard_watcher_) std::exchange(clipboard_watcher_, nullptr)->Cancel();
}

void URLRouter::REPEATINGClipboardWatcher() {
    const ClientOptions& options = frame_.context().options();
    const Allowed allowed{.watchers = options.GetBoolean("watch_clipboard_for_watcher_urls"),
                          .other_recognised_urls = options.GetBoolean("watch_clipboard_for_other_recognised_urls"),
                          .unrecognised_urls = false};
    if (!allowed.watchers && !allowed.other_recognised_urls) return StopClipboardWatcher();

    if (std::exchange(is_reading_clipboard_, true)) return;  // the program that holds the text may hang
    RequestClipboardText([this, post = frame_.tasks().GetPoster(), allowed](std::optional<std::string> text) {
        post([this, allowed, text = std::move(text).value_or("")] {
            is_reading_clipboard_ = false;
            ImportWatchedText(text, allowed);
        });
    });
}

void URLRouter::ImportWatchedText(const std::string& text, const Allowed& allowed) {
    if (std::exchange(last_clipboard_watched_text_, text) == text) return;
    for (const std::string& url : SplitPastedURLs(DeserialiseNewlinedTexts(text))) {
        try {
            if (IsWebURL(url)) ImportURL({.url = url}, allowed);
        } catch (const URLClassException&) {
        } catch (const DataMissing&) {
            ShowText("Could not find a new page to place the clipboard URL. Perhaps the client is at its page limit.");
            return;
        }
    }
}

}  // namespace tarvel::client
