#pragma once

#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/export/ManualExport.h"
#include "client/media/lists/Media.h"

namespace tarvel::client {

class BetterButton;
class CheckBox;
class PathCtrl;
class StaticBoxSorterForListBoxTags;
class TextCtrl;

// The window that copies files out of the client, under names that a phrase gives them. With `export_and_close` it
// asks once, exports and closes. An export that has begun goes on when the window is closed.
class ReviewExportFilesPanel : public ReviewPanel {
public:
    ReviewExportFilesPanel(wxWindow* parent, GUIContext& context, const std::vector<MediaResultPtr>& files,
                           bool export_and_close = false);

private:
    struct FileRow {
        MediaSingletonPtr media;
        std::filesystem::path plain_path = {};   // the destination before equal ones got numbers
        std::filesystem::path destination = {};  // empty if there is none
        std::string path_text = {};              // the destination, or why there is none
    };

    wxWindow* MakeTagsBox();
    wxWindow* MakePathBox();
    wxWindow* MakeFilenamesBox();
    wxSizer* MakeOptionRows();

    void RefreshTags();
    void ScheduleRefresh();
    void RefreshPaths();
    void OpenLocation();

    void DeleteBoxChanged();
    void TxtBoxChanged();
    void ChooseTxtServices();
    void SetTxtServices(std::vector<ServiceKey> service_keys);
    void ShowTxtServices();

    void Export(bool close_afterwards);
    ManualExport PrepareExport();
    std::optional<bool> AskWhetherToReplace(const std::set<std::filesystem::path>& files);  // nullopt: cancel
    void ExportEnded(const std::optional<std::string>& failure, bool close_afterwards);

    GUIContext& context_;
    std::vector<FileRow> rows_;         // by index; the list holds the indices that were not removed
    std::optional<ExportPaths> paths_;  // none while the folder or the phrase is unusable
    std::string paths_error_;
    std::vector<size_t> indices_of_shown_tags_;
    std::vector<ServiceKey> txt_service_keys_;

    StaticBoxSorterForListBoxTags* tags_box_;
    BetterListCtrl<size_t>* list_;
    PathCtrl* folder_;
    TextCtrl* phrase_;
    CheckBox* delete_afterwards_;
    CheckBox* symlinks_;
    BetterButton* txt_services_button_;
    CheckBox* export_txt_files_;
    BetterButton* export_button_;
    std::shared_ptr<SchedulableJob> refresh_;  // the last one scheduled
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
