#pragma once

#include "client/gui/manage/services/ReviewServiceBox.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

class APIPermissions;

// Whether the client API runs, and its access keys. Each change goes to the API manager at once.
class ReviewClientAPIBox : public ReviewServiceBox {
public:
    ReviewClientAPIBox(wxWindow* parent, GUIContext& context, ServicePtr service);

private:
    using PermissionsPtr = std::shared_ptr<APIPermissions>;

    void ShowService() override;

    bool EditAndStore(const APIPermissions& permissions);  // false on cancel
    void AddFromAPI();
    void Edit();
    void Duplicate();
    void Delete();
    void OpenBaseURL();

    BetterStaticText* status_;
    BetterListCtrl<PermissionsPtr>* list_;
};

}  // namespace tarvel::client
