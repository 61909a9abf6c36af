#pragma once

#include "client/downloader/seeds/ImportTopics.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterStaticText;
class FileSeedCache;

// Lists an import queue and follows its changes. Its menu changes the queue itself, so a dialog that can be cancelled
// gives it a duplicate.
class EditFileSeedCachePanel : public EditPanel<std::shared_ptr<FileSeedCache>> {
public:
    EditFileSeedCachePanel(wxWindow* parent, GUIContext& context, Value cache);

    Value GetValue() override { return cache_; }

protected:
    std::string DescribeValue() override;

private:
    ListRow GetRow(const FileSeed& seed) const;
    void UpdateRows(const FileSeeds& seeds);
    void FillMenu(wxMenu* menu);

    void CopySelectedSources();
    void CopySelectedNotes();
    void OpenSelectedSources();
    void TrySelectedAgain();
    void DeleteSelected();

    GUIContext& context_;
    const Value cache_;
    BetterStaticText* summary_;
    BetterListCtrl<FileSeedPtr>* list_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
