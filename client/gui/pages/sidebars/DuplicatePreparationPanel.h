#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>

#include <wx/panel.h>

#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterStaticText;
class MenuButton;
class SpinCtrl;
class TextAndGauge;

// The number of files by the largest distance at which they were searched; std::nullopt for those never searched.
using SimilarFilesStatus = std::map<std::optional<int>, int64_t>;

struct SimilarFilesProgress {
    int64_t searched = 0;
    int64_t total = 0;
};
SimilarFilesProgress GetSimilarFilesProgress(const SimilarFilesStatus& status, int distance);

// The tab "preparation" of the duplicates page: how far the search for similar files has got, and the button that
// continues it. GUI thread only.
class DuplicatePreparationPanel : public wxPanel {
public:
    // The callback learns whether files are left to search, each time the status is shown.
    DuplicatePreparationPanel(wxWindow* parent, GUIContext& context, std::function<void(bool needs_work)> on_status);

    void RefreshIfDirty();

private:
    wxSizer* MakeStatusRow();
    wxWindow* MakeSearchBox();
    void ShowStatus();
    void SearchForPotentials();
    void ResetPotentials();

    GUIContext& context_;
    WindowTasks tasks_{this};
    const std::function<void(bool)> on_status_;
    std::optional<SimilarFilesStatus> status_;
    bool dirty_ = true;
    bool refreshing_ = false;

    BetterStaticText* status_text_;
    wxWindow* refresh_button_;
    BetterStaticText* eligible_files_text_;
    MenuButton* distance_button_;
    SpinCtrl* distance_;
    TextAndGauge* progress_;
    wxWindow* search_button_;
};

}  // namespace tarvel::client
