#include "client/gui/editors/importing/GallerySeedLogButton.h"

#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "client/downloader/seeds/GallerySeed.h"
#include "client/downloader/seeds/GallerySeedLog.h"
#include "client/gui/editors/importing/EditGallerySeedLogPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/PngExportPanels.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/MenuKey.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr char TITLE[] = "gallery import log";

std::string GetURLsText(const GallerySeedLog& log) {
    std::vector<std::string> urls;
    for (const GallerySeedPtr& seed : log.GetGallerySeeds()) urls.push_back(seed->GetURL());
    return JoinTexts(urls, "\n");
}

}  // namespace

GallerySeedLogButton::GallerySeedLogButton(wxWindow* parent, GUIContext& context, GalleryLogAccess access,
                                           std::function<LogPtr()> get_log, std::function<void(LogPtr)> replace_log)
    : BetterBitmapButton(
          parent, GlobalBMPs::listctrl, [this] { ShowList(); },
          "open detailed gallery log--right-click for quick actions, if applicable"),
      context_(context),
      access_(access),
      get_log_(std::move(get_log)),
      replace_log_(std::move(replace_log)) {
    OpenMenuByRightClickOrKey(this, [this] { ShowMenu(); });
}

void GallerySeedLogButton::ShowList() {
    const LogPtr log = get_log_();
    if (!log) return;
    if (!IsInModalDialog(this)) {
        ShowInFrame<EditGallerySeedLogPanel>(this, {TITLE, "gallery_import_log"}, context_, access_, log);
    } else if (!replace_log_) {
        ReviewInDialog<EditGallerySeedLogPanel>(this, TITLE, context_, access_, log);
    } else if (auto edited = EditInDialog<EditGallerySeedLogPanel>(this, TITLE, context_, access_, log->Duplicate())) {
        replace_log_(*edited);
    }
}

void GallerySeedLogButton::ShowMenu() {
    const LogPtr log = get_log_();
    if (!log) return;
    wxMenu* menu = CreateMenu();
    if (!access_.read_only && log->CanRestartFailedSearch()) {
        AppendMenuItem(menu, "restart and resume failed search",
                       "Requeue the last failed attempt and resume search from there.",
                       [log] { log->RestartFailedSearch(); });
        AppendSeparator(menu);
    }
    if (log->size() > 0) {
        wxMenu* exports = AppendSubmenu(menu, "export all urls");
        AppendMenuItem(exports, "to clipboard", "Copy all the urls in this list to the clipboard.",
                       [log] { ToClipboard(GetURLsText(*log)); });
        AppendMenuItem(exports, "to png", "Export all the urls in this list to a png file.",
                       [this, log] { ReviewInDialog<PngExportPanel>(this, "export to png", GetURLsText(*log)); });
    }
    if (!access_.read_only) {
        wxMenu* imports = AppendSubmenu(menu, "import new urls");
        AppendMenuItem(imports, "from clipboard", "Import new urls to this list from the clipboard.",
                       [this, log] { ImportFromClipboard(log); });
        AppendMenuItem(imports, "from png", "Import new urls to this list from a png file.",
                       [this, log] { ImportFromPng(log); });
    }
    ShowPopupMenu(this, menu);
}

void GallerySeedLogButton::ImportFromClipboard(const LogPtr& log) {
    try {
        ImportText(log, [text = GetClipboardText()] { return text; });
    } catch (const DataMissing& error) {
        ShowMessageBox(this, error.what());
    }
}

void GallerySeedLogButton::ImportFromPng(const LogPtr& log) {
    const auto path = ChooseFile(this, "select the png with the urls", "PNG (*.png)|*.png");
    if (!path) return;
    ImportText(log, [path = *path] {
        std::string text(LoadFromPng(path).view());
        if (!IsValidUTF8(text)) throw ParseException("That png does not hold a list of urls!");
        return text;
    });
}

void GallerySeedLogButton::ImportText(const LogPtr& log, std::function<std::string()> read_text) {
    tasks_.Run(
        "read gallery urls",
        [log, read_text = std::move(read_text)] {
            FoundURLs urls{SplitPastedURLs(DeserialiseNewlinedTexts(read_text())), {}};
            const std::set<std::string> known = log->GetGalleryURLs();
            for (const std::string& url : urls.all) {
                // The seed normalises the URL, and throws for a line that is none.
                if (!known.contains(GallerySeed(url).GetURL())) urls.not_in_log.push_back(url);
            }
            return urls;
        },
        [this, log](FoundURLs urls) { AskAndImport(log, std::move(urls)); }, ReportFailedImport());
}

void GallerySeedLogButton::AskAndImport(const LogPtr& log, FoundURLs urls) {
    if (urls.all.empty()) return;
    if (const int64_t num_known = std::ssize(urls.all) - std::ssize(urls.not_in_log); num_known > 0) {
        const int answer = GetYesNo(
            this,
            fmt::format("Of the {} URLs you mean to add, {} are already in the gallery log. Would you like to only add "
                        "new URLs or add everything (which will force a re-check of the duplicates)?",
                        ToHumanInt(std::ssize(urls.all)), ToHumanInt(num_known)),
            {.yes_label = "only add new urls", .no_label = "add all urls, even duplicates"});
        if (answer == wxID_CANCEL) return;
        if (answer == wxID_YES) urls.all = std::move(urls.not_in_log);
    }

    bool can_generate_more_pages = false;
    if (access_.can_generate_more_pages && !urls.all.empty()) {
        const int answer = GetYesNo(this,
                                    "Would you like these urls to only check for new files, or would you like them to "
                                    "also generate subsequent gallery pages, like a regular search would?",
                                    {.yes_label = "just check what I am adding",
                                     .no_label = "start a potential new search for every url added"});
        if (answer == wxID_CANCEL) return;
        can_generate_more_pages = answer == wxID_NO;
    }

    tasks_.Run(
        "add gallery urls",
        [log, can_generate_more_pages, chosen = std::move(urls.all)] {
            GallerySeeds seeds;
            for (const std::string& url : chosen) {
                seeds.push_back(std::make_shared<GallerySeed>(url, can_generate_more_pages));
            }
            log->AddGallerySeeds(seeds);
        },
        [] {}, ReportFailedImport());
}

WindowTasks::RunOptions GallerySeedLogButton::ReportFailedImport() {
    return {.on_error = [this](const std::exception_ptr& error) {
        ShowException(error);
        ShowMessageBox(this, "Could not import!");
    }};
}

}  // namespace tarvel::client
