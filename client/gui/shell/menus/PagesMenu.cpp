#include <fmt/format.h>

#include "client/controller/sessions/SessionStore.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/LegacyOptions.h"
#include "client/core/services/ServicesManager.h"
#include "client/gui/pages/notebook/DialogPageChooser.h"
#include "client/gui/pages/notebook/NotebookSessions.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/sidebars/ManagementPanelImporterMultipleWatcher.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/ServiceCommands.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

void FillPanelsMenu(wxMenu* menu, FrameGUI& frame) {
    GUIContext& context = frame.context();
    AppendCommandItem(menu, frame, "show/hide", "Show or hide the panels on the left.", "show_hide_splitters");
    AppendSeparator(menu);
    AppendOptionItem(menu, context, "save current page's sash positions on client exit",
                     "Let new pages start with the panel sizes that the current page has at exit.",
                     "saving_sash_positions_on_exit");
    AppendSeparator(menu);
    AppendMenuItem(menu, "save current page's sash positions now",
                   "Let new pages start with the panel sizes of the current page.",
                   [&frame] { frame.SaveSplitterPositions(); });
    AppendSeparator(menu);
    AppendMenuItem(menu, "restore all pages' sash positions to saved value", "Give all pages the saved panel sizes.",
                   [&context] {
                       const auto options = context.legacy_options().Load();
                       context.publisher().pub(topic::set_splitter_positions, options->hpos, options->vpos);
                   });
}

void FillSessionsMenu(wxMenu* menu, FrameGUI& frame) {
    PagesNotebook& notebook = frame.notebook();
    const auto catalogue = frame.sessions().GetCatalogue();
    wxMenu* load = AppendSubmenu(menu, "clear and load");
    wxMenu* append = AppendSubmenu(menu, "append");
    wxMenu* backups = AppendSubmenu(menu, "append session backup");
    wxMenu* save = AppendSubmenu(menu, "save");
    wxMenu* remove = AppendSubmenu(menu, "delete");
    for (const std::string& name : catalogue->names) {
        AppendMenuItem(load, name, "Close all pages and load this session.",
                       [&notebook, name] { LoadGUISession(notebook, name); });
        AppendMenuItem(append, name, "Add this session to the open pages.",
                       [&notebook, name] { AppendGUISession(notebook, name); });
        if (IsReservedSessionName(name)) continue;
        AppendMenuItem(save, name, "Save the open pages as this session.",
                       [&notebook, name] { SaveGUISession(notebook, name); });
        AppendMenuItem(remove, name, "Delete this session.", [&notebook, name] { DeleteGUISession(notebook, name); });
    }
    AppendMenuItem(save, "as new session", "Save the open pages under a new name.",
                   [&notebook] { SaveGUISessionAs(notebook); });
    for (const auto& [name, timestamps] : catalogue->backup_timestamps) {
        wxMenu* times = AppendSubmenu(backups, name);
        for (int64_t timestamp : timestamps) {
            AppendMenuItem(times, ConvertTimestampToPrettyTime(timestamp), "Add this backup to the open pages.",
                           [&notebook, name, timestamp] { AppendGUISessionBackup(notebook, name, timestamp); });
        }
    }
}

void AppendNewPageItems(wxMenu* menu, FrameGUI& frame) {
    const ServicesManager& services = frame.context().services();
    AppendCommandItem(menu, frame, "pick a new page", "Choose a new page to open.", "new_page");

    wxMenu* search = AppendSubmenu(menu, "new search page");
    auto append_search = [&](const std::string& name, const ServiceKey& key) {
        AppendMenuItem(search, name, fmt::format("Open a new search page for {}.", name),
                       [&frame, key] { frame.NewPageQuery({key}); });
    };
    append_search("my files", LOCAL_FILE_SERVICE_KEY);
    append_search("trash", TRASH_SERVICE_KEY);
    for (const KnownService& service : services.GetKnownServices({FILE_REPOSITORY}))
        append_search(service.name, service.key);

    wxMenu* petitions = AppendSubmenu(menu, "new petition page");
    for (const KnownService& service : GetPetitionServices(services)) {
        AppendMenuItem(
            petitions, service.name, "Open a new page for this repository's petitions.",
            [&frame, key = service.key] { frame.notebook().NewPagePetitions(key, {.on_deepest_notebook = true}); });
    }

    wxMenu* download = AppendSubmenu(menu, "new download page");
    AppendCommandItem(download, frame, "url download", "Open a new page to download URLs.", "new_url_downloader_page");
    AppendCommandItem(download, frame, "watcher", "Open a new page to watch threads.", "new_watcher_downloader_page");
    AppendCommandItem(download, frame, "gallery", "Open a new page to download from galleries.",
                      "new_gallery_downloader_page");
    AppendCommandItem(download, frame, "simple downloader",
                      "Open a new page to download the files of simple web pages.", "new_simple_downloader_page");

    if (!services.GetKnownServices({IPFS}).empty()) {
        AppendMenuItem(AppendSubmenu(menu, "new download popup"), "an ipfs multihash",
                       "Download a file or a directory from IPFS.", [&frame] { StartIPFSDownload(frame); });
    }

    wxMenu* special = AppendSubmenu(menu, "new special page");
    AppendCommandItem(special, frame, "page of pages", "Open a new page that holds other pages.", "new_page_of_pages");
    AppendCommandItem(special, frame, "duplicates processing", "Open a new page to find and judge duplicate files.",
                      "new_duplicate_filter_page");
}

}  // namespace

void FillPagesMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    if (frame.context().options().GetBoolean("advanced_mode")) {
        AppendMenuLabel(menu, fmt::format("{} open", ToHumanCount(frame.notebook().GetNumPages(), "page")));
        AppendSeparator(menu);
    }
    AppendCommandItem(menu, frame, "refresh", "Run the current page's search again.", "refresh");
    FillPanelsMenu(AppendSubmenu(menu, "management and preview panels"), frame);
    AppendSeparator(menu);
    FillSessionsMenu(AppendSubmenu(menu, "sessions"), frame);
    AppendSeparator(menu);
    AppendNewPageItems(menu, frame);
    AppendSeparator(menu);
    AppendMenuItem(AppendSubmenu(menu, "special commands"), "clear all multiwatcher highlights",
                   "Let all watcher pages clear their highlighted watcher.",
                   [&frame] { frame.context().publisher().pub(topic::clear_multiwatcher_highlights); });
}

}  // namespace tarvel::client
