#pragma once

#include "client/gui/manage/services/ReviewServiceBox.h"
#include "client/gui/widgets/dialogs/DialogInputLocalBooruShare.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"

namespace tarvel::client {

// Whether the local booru runs, and its shares. New ones are made from the thumbnails' menu.
class ReviewLocalBooruBox : public ReviewServiceBox {
public:
    ReviewLocalBooruBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    using Share = DialogInputLocalBooruShare::Info;

    void ShowService() override;

    std::optional<Share> Edit(const Share& share);
    void Delete();
    void OpenInNewPages();
    int GetRunningPort() const;  // vetoes while the booru does not run
    void CopyInternalURLs();
    void CopyExternalURLs();

    BetterStaticText* status_;
    BetterListCtrlPanel* panel_;
    BetterListCtrl<Share, &Share::share_key>* list_;
};

}  // namespace tarvel::client
