#pragma once

#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/Bytes.h"

class wxBitmapButton;

namespace tarvel::client {

class BetterStaticText;
class FileImportOptionsButton;
class FileSeedCacheStatusControl;
class GallerySeedLogStatusControl;
class NetworkImporter;
class NetworkJobControl;
class TagImportOptionsButton;

// The base of the boxes that show the highlighted importer of a gallery or watcher page in full. It has the controls
// that both kinds share, and follows the importer on the main window's UI timer. Hidden while there is no importer. GUI
// thread only.
class ImporterReviewPanel : public StaticBox {
public:
    void PauseFiles();
    void TIMERUIUpdate();

protected:
    ImporterReviewPanel(wxWindow* parent, GUIContext& context, Bytes page_key, std::string_view title);

    // The subclass's constructor calls both, and makes log_status_ and page_job_.
    wxWindow* MakeFilesBox(std::string_view title);
    void AddOptionsButtons();

    void ShowImporter(std::shared_ptr<NetworkImporter> importer);  // may be null
    void UpdateStatus();
    virtual void ShowStatus() = 0;  // called only while there is an importer
    void ShowFileStatus(std::string_view text, bool paused);
    static void ShowPaused(wxBitmapButton* button, bool paused);

    GUIContext& context_;
    GallerySeedLogStatusControl* log_status_ = nullptr;
    NetworkJobControl* page_job_ = nullptr;

private:
    const Bytes page_key_;
    std::shared_ptr<NetworkImporter> importer_;

    BetterStaticText* file_status_ = nullptr;
    wxBitmapButton* pause_files_ = nullptr;
    FileSeedCacheStatusControl* cache_status_ = nullptr;
    NetworkJobControl* file_job_ = nullptr;
    FileImportOptionsButton* file_options_ = nullptr;
    TagImportOptionsButton* tag_options_ = nullptr;
};

// The status of a part of an importer. While it is paused, that is "paused", or the prefix and what it still does.
std::string GetPausableStatus(const std::string& status, bool paused, std::string_view prefix);

}  // namespace tarvel::client
