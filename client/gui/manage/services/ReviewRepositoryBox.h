#pragma once

#include "client/gui/manage/services/ReviewServiceBox.h"

namespace tarvel::client {

class TextAndGauge;
struct RepositoryProgress;

// Shows how far a repository is downloaded and processed, and runs, pauses, exports or resets that.
class ReviewRepositoryBox : public ReviewServiceBox {
public:
    ReviewRepositoryBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    void ShowService() override;
    void FollowClock();
    void ShowProgress(const RepositoryProgress& progress, bool caught_up);

    // Runs the work on a worker. The button stays disabled meanwhile, whatever the service publishes.
    void RunFor(BetterButton* button, std::string name, std::function<void()> work);
    void DownloadNow();
    void ProcessNow();
    void ExportUpdates();
    void Reset();

    BetterStaticText* next_update_due_;
    TextAndGauge* downloaded_;
    TextAndGauge* processed_;
    BetterStaticText* caught_up_;
    BetterButton* download_now_;
    BetterButton* process_now_;
    BetterButton* pause_play_;
    BetterButton* export_updates_;
    BetterButton* reset_;
    std::set<BetterButton*> busy_buttons_;
    bool update_is_due_ = false;  // when the buttons were last set
};

}  // namespace tarvel::client
