#pragma once

#include <memory>

class wxWindow;

namespace tarvel::client {

class GUIContext;
class ManagementController;
class ManagementPanel;
class PageHost;

// Builds the panel for the controller's type. The controller must have its key "page". Throws DataMissing for a type
// that has no panel.
ManagementPanel* CreateManagementPanel(wxWindow* parent, PageHost& page, GUIContext& context,
                                       std::shared_ptr<ManagementController> management_controller);

}  // namespace tarvel::client
