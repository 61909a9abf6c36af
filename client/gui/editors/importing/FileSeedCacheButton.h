#pragma once

#include "client/core/ClientConstants.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/WindowTasks.h"

class wxMenu;

namespace tarvel::client {

class FileSeedCache;

// Opens the list of an import queue; its right-click menu retries, clears, exports and imports seeds.
//
// In a dialog and with `replace_cache`, the list edits a duplicate, which is handed over on OK. Otherwise it works on
// the queue itself. GUI thread only.
class FileSeedCacheButton : public BetterBitmapButton {
public:
    using CachePtr = std::shared_ptr<FileSeedCache>;

    // `get_cache` may return null; the button then does nothing.
    FileSeedCacheButton(wxWindow* parent, GUIContext& context, std::function<CachePtr()> get_cache,
                        std::function<void(CachePtr)> replace_cache = {});

    void ShowMenu();

private:
    void ShowList();
    void AppendRetryItems(wxMenu* menu, const CachePtr& cache);
    void AppendClearItem(wxMenu* menu, const CachePtr& cache, std::vector<ImportStatus> statuses, std::string_view kind,
                         std::string_view description);
    void AppendSourceMenus(wxMenu* menu, const CachePtr& cache);
    void ImportFromClipboard(const CachePtr& cache);
    void ImportFromPng(const CachePtr& cache);
    void ImportSources(const CachePtr& cache, std::function<std::string()> read_text);  // which runs on a worker

    GUIContext& context_;
    const std::function<CachePtr()> get_cache_;
    const std::function<void(CachePtr)> replace_cache_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
