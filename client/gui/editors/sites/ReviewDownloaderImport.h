#pragma once

#include <filesystem>

#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class CheckBox;
struct DownloaderImport;

// Takes dropped PNG files that carry downloaders, shows what is new in them, and adds that after one question.
class ReviewDownloaderImport : public ReviewPanel {
public:
    ReviewDownloaderImport(wxWindow* parent, GUIContext& context);

    void ImportPaths(const std::vector<std::filesystem::path>& paths);  // returns at once

private:
    void ConfirmAndCommit(DownloaderImport import);
    bool ShowMessages(const std::vector<std::string>& messages);  // false if the window was destroyed meanwhile

    GUIContext& context_;
    CheckBox* select_from_list_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
