#pragma once

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/http/api/APIPermissions.h"

namespace tarvel::client {

class APIPermissionsRequest;
class TagFilterButton;
class TextCtrl;

// Lets another program ask the client API for an access key while this panel lives, and closes its dialog when one has.
class CaptureAPIAccessPermissionsRequestPanel : public ReviewPanel {
public:
    CaptureAPIAccessPermissionsRequestPanel(wxWindow* parent, APIPermissionsRequest& request);
    ~CaptureAPIAccessPermissionsRequestPanel() override;

    std::shared_ptr<APIPermissions> GetAPIAccessPermissions() const { return permissions_; }  // null: nobody asked

private:
    void CheckForRequest();

    APIPermissionsRequest& request_;
    std::shared_ptr<APIPermissions> permissions_;
    WindowTasks tasks_{this};
};

// Edits what the holder of an access key may do.
class EditAPIPermissionsPanel : public EditPanel<std::shared_ptr<APIPermissions>> {
public:
    EditAPIPermissionsPanel(wxWindow* parent, GUIContext& context, const APIPermissions& permissions);

    std::shared_ptr<APIPermissions> GetValue() override;

private:
    void UpdateEnabled();

    const Bytes access_key_;
    TextCtrl* name_;
    BetterCheckListBox<ClientAPIPermission>* basic_permissions_;
    TagFilterButton* search_tag_filter_;
};

}  // namespace tarvel::client
