#include "client/gui/editors/importing/FileSeedCacheButton.h"

#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/FileSeedCache.h"
#include "client/gui/editors/importing/EditFileSeedCachePanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/PngExportPanels.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/MenuKey.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/base/text/UndecodableBytes.h"

namespace tarvel::client {

namespace {

constexpr char TITLE[] = "file import status";

// Paths that are not UTF-8 are escaped, so that they survive the clipboard.
std::string GetSourcesText(const FileSeedCache& cache) {
    std::vector<std::string> sources;
    for (const FileSeedPtr& seed : cache.GetFileSeeds()) sources.push_back(EscapeUndecodableBytes(seed->GetData()));
    return JoinTexts(sources, "\n");
}

FileSeeds ParseSourcesText(std::string_view text) {
    const std::vector<std::string> sources = SplitPastedURLs(DeserialiseNewlinedTexts(text));
    FileSeeds seeds;
    for (const std::string& source : sources) {
        const FileSeedType type = sources[0].starts_with("http") ? FILE_SEED_TYPE_URL : FILE_SEED_TYPE_HDD;
        seeds.push_back(std::make_shared<FileSeed>(type, RestoreUndecodableBytes(source)));
    }
    return seeds;
}

}  // namespace

FileSeedCacheButton::FileSeedCacheButton(wxWindow* parent, GUIContext& context, std::function<CachePtr()> get_cache,
                                         std::function<void(CachePtr)> replace_cache)
    : BetterBitmapButton(
          parent, GlobalBMPs::listctrl, [this] { ShowList(); },
          "open detailed file import status--right-click for quick actions, if applicable"),
      context_(context),
      get_cache_(std::move(get_cache)),
      replace_cache_(std::move(replace_cache)) {
    OpenMenuByRightClickOrKey(this, [this] { ShowMenu(); });
}

void FileSeedCacheButton::ShowList() {
    const CachePtr cache = get_cache_();
    if (!cache) return;
    if (!IsInModalDialog(this)) {
        ShowInFrame<EditFileSeedCachePanel>(this, {TITLE, "file_import_status"}, context_, cache);
    } else if (!replace_cache_) {
        ReviewInDialog<EditFileSeedCachePanel>(this, TITLE, context_, cache);
    } else if (auto edited = EditInDialog<EditFileSeedCachePanel>(this, TITLE, context_, cache->Duplicate())) {
        replace_cache_(*edited);
    }
}

void FileSeedCacheButton::ShowMenu() {
    const CachePtr cache = get_cache_();
    if (!cache) return;
    wxMenu* menu = CreateMenu();
    AppendRetryItems(menu, cache);
    AppendSeparator(menu);
    AppendClearItem(menu, cache, {STATUS_SUCCESSFUL_AND_NEW, STATUS_SUCCESSFUL_BUT_REDUNDANT}, "successful",
                    "Tell this cache to clear out successful files, reducing the size of the queue.");
    AppendClearItem(menu, cache, {STATUS_DELETED, STATUS_VETOED}, "deleted/ignored",
                    "Tell this cache to clear out deleted and ignored files, reducing the size of the queue.");
    AppendClearItem(menu, cache, {STATUS_ERROR, STATUS_SKIPPED}, "error/skipped",
                    "Tell this cache to clear out errored and skipped files, reducing the size of the queue.");
    AppendSeparator(menu);
    AppendSourceMenus(menu, cache);
    ShowPopupMenu(this, menu);
}

void FileSeedCacheButton::AppendRetryItems(wxMenu* menu, const CachePtr& cache) {
    if (const int64_t count = cache->GetFileSeedCount(STATUS_ERROR)) {
        AppendMenuItem(menu, fmt::format("retry {} error failures", ToHumanInt(count)),
                       "Tell this cache to reattempt all its error failures.", [this, cache] {
                           if (Confirm(this, "Are you sure you want to retry all the files that encountered errors?")) {
                               cache->RetryFailures();
                           }
                       });
    }
    if (const int64_t count = cache->GetFileSeedCount(STATUS_VETOED)) {
        AppendMenuItem(
            menu, fmt::format("retry {} ignored", ToHumanInt(count)),
            "Tell this cache to reattempt all its ignored/vetoed results.", [this, cache] {
                if (Confirm(this, "Are you sure you want to retry all the files that were ignored/vetoed?")) {
                    cache->RetryIgnored();
                }
            });
    }
}

void FileSeedCacheButton::AppendClearItem(wxMenu* menu, const CachePtr& cache, std::vector<ImportStatus> statuses,
                                          std::string_view kind, std::string_view description) {
    int64_t count = 0;
    std::vector<std::string> names;
    for (ImportStatus status : statuses) {
        count += cache->GetFileSeedCount(status);
        names.emplace_back(status_string_lookup[status]);
    }
    if (count == 0) return;
    const std::string question = fmt::format(
        "Are you sure you want to delete all the {} file import items? This is useful for cleaning up and "
        "de-laggifying a very large list, but be careful you aren't removing something you would want to revisit or "
        "what watcher/subscription may be using for future check time calculations.",
        JoinTexts(names, "/"));
    AppendMenuItem(menu, fmt::format("delete {} {} file import items from the queue", ToHumanInt(count), kind),
                   description, [this, cache, question, statuses = std::move(statuses)] {
                       if (Confirm(this, question, {.focus_no = true})) cache->RemoveFileSeedsByStatus(statuses);
                   });
}

void FileSeedCacheButton::AppendSourceMenus(wxMenu* menu, const CachePtr& cache) {
    if (cache->size() > 0) {
        wxMenu* exports = AppendSubmenu(menu, "export all sources");
        AppendMenuItem(exports, "to clipboard", "Copy all the sources in this list to the clipboard.",
                       [cache] { ToClipboard(GetSourcesText(*cache)); });
        AppendMenuItem(exports, "to png", "Export all the sources in this list to a png file.", [this, cache] {
            ReviewInDialog<PngExportPanel>(this, "export to png", GetSourcesText(*cache));
        });
    }
    wxMenu* imports = AppendSubmenu(menu, "import new sources");
    AppendMenuItem(imports, "from clipboard", "Import new urls or paths to this list from the clipboard.",
                   [this, cache] { ImportFromClipboard(cache); });
    AppendMenuItem(imports, "from png", "Import new urls or paths to this list from a png file.",
                   [this, cache] { ImportFromPng(cache); });
}

void FileSeedCacheButton::ImportFromClipboard(const CachePtr& cache) {
    try {
        ImportSources(cache, [text = GetClipboardText()] { return text; });
    } catch (const DataMissing& error) {
        ShowMessageBox(this, error.what());
    }
}

void FileSeedCacheButton::ImportFromPng(const CachePtr& cache) {
    const auto path = ChooseFile(this, "select the png with the sources", "PNG (*.png)|*.png");
    if (!path) return;
    ImportSources(cache, [path = *path] {
        std::string text(LoadFromPng(path).view());
        if (!IsValidUTF8(text)) throw ParseException("That png does not hold a list of sources!");
        return text;
    });
}

void FileSeedCacheButton::ImportSources(const CachePtr& cache, std::function<std::string()> read_text) {
    tasks_.Run(
        "import sources",
        [cache, read_text = std::move(read_text)] { cache->AddFileSeeds(ParseSourcesText(read_text())); }, [] {},
        {.on_error = [this](const std::exception_ptr& error) {
            ShowException(error);
            ShowMessageBox(this, "Could not import!");
        }});
}

}  // namespace tarvel::client
