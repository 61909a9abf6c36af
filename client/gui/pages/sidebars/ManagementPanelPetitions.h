#pragma once

#include "client/downloader/services/Petitions.h"
#include "client/gui/pages/sidebars/ManagementPanel.h"
#include "client/gui/widgets/presses/InView.h"

class wxCheckListBox;

namespace tarvel::client {

class BetterButton;
class BetterStaticText;
class MediaResult;
class SaneMultilineTextCtrl;

// Lets a moderator work through a repository's petitions, one at a time. Ticked contents are approved, the others
// denied. All requests run on workers.
class ManagementPanelPetitions : public ManagementPanel {
public:
    ManagementPanelPetitions(wxWindow* parent, PageHost& page, GUIContext& context,
                             std::shared_ptr<ManagementController> management_controller);

    void Start() override;

private:
    struct TypeRow {
        BetterStaticText* count;
        BetterButton* fetch;
    };

    wxWindow* MakeInfoBox();
    wxWindow* MakePetitionBox();
    void FitListToHeight();  // so that the button "process" is in view without scrolling, if possible
    std::shared_ptr<ServiceRestricted> GetService() const;

    void FetchNumPetitions(std::function<void(std::exception_ptr)> on_error = {});  // by default it shows a popup
    void FetchPetition(PetitionType type);
    void SetPetition(PetitionPtr petition);  // null clears the display
    void SortContents(PairSide side);
    void CheckAll(bool checked);
    void FlipSelected();
    void ShowSelectedFiles();
    void ShowFiles(const std::vector<std::shared_ptr<MediaResult>>& media_results);
    void Process();
    void ModifyPetitioner();

    const ServiceKey service_key_;
    std::optional<PetitionType> last_type_fetched_;
    bool fetching_petition_ = false;
    bool was_gone_ = false;  // the petition that was fetched last
    PetitionPtr petition_;
    InView petition_in_view_;
    PetitionContents contents_;  // in the order of the list

    BetterButton* refresh_counts_;
    BetterStaticText* problem_;  // why the page could not fetch by itself; else hidden
    std::map<PetitionType, TypeRow> type_rows_;
    BetterStaticText* action_;
    SaneMultilineTextCtrl* reason_;
    BetterButton* sort_by_left_;
    BetterButton* sort_by_right_;
    wxCheckListBox* list_;
    BetterButton* process_;
    BetterButton* modify_petitioner_;
};

}  // namespace tarvel::client
