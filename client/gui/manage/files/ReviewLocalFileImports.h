#pragma once

#include "client/core/tags/ServiceKeysToTags.h"
#include "client/gui/manage/files/LocalFileScanner.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterBitmapButton;
class BetterStaticText;
class CheckBox;
class FileImportOptionsButton;
class TextAndGauge;

// The window in which the user gathers files and folders for import. A LocalFileScanner checks them while the user
// keeps adding. The result is published as topic::new_hdd_import, which opens an import page.
class ReviewLocalFileImports : public ReviewPanel {
public:
    using Paths = std::vector<std::filesystem::path>;

    ReviewLocalFileImports(wxWindow* parent, GUIContext& context, const Paths& paths = {});
    ~ReviewLocalFileImports() override;

    void AddPathsToList(const Paths& paths);
    void TIMERUIUpdate();
    void TryToClose() override;  // asks before it drops the list
    void CleanBeforeDestroy() override;

private:
    struct NumberedFile : ScannedFile {
        int64_t number = 0;  // from 1, without gaps
    };

    wxWindow* MakeListPanel();
    wxSizer* MakeProgressRow();
    wxSizer* MakeDeleteRow();
    wxSizer* MakeImportRow();

    void AddPaths();
    void AddFolder();
    void RemovePaths();
    void PauseProgress();
    void StopProgress();

    int64_t GetNumWaiting() const;  // the listed files, until their import begins
    std::string GetExitObjection() const;
    Paths GetListedPaths() const;
    void AddTagsAndImport();
    void Import(std::map<std::filesystem::path, ServiceKeysToTags> tags = {});

    GUIContext& context_;
    const std::shared_ptr<LocalFileScanner> scanner_;

    BetterListCtrl<NumberedFile, &NumberedFile::path>* list_;
    TextAndGauge* progress_;
    BetterStaticText* left_out_;  // names some files that the progress text counts
    BetterBitmapButton* pause_button_;
    BetterBitmapButton* stop_button_;
    CheckBox* delete_after_success_;
    FileImportOptionsButton* file_import_options_;
    wxWindow* import_button_;
    wxWindow* tag_button_;
};

}  // namespace tarvel::client
