#pragma once

#include <vector>

#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/base/Bytes.h"

namespace tarvel::client {

class BetterNotebook;
class ReviewServicePanel;

// Shows what each service holds and does, in three levels of tabs: local or remote, the kind, the service.
class ReviewServicesPanel : public ReviewPanel {
public:
    ReviewServicesPanel(wxWindow* parent, GUIContext& context);

    void RefreshServices();
    ReviewServicePanel* GetCurrentPage() const;       // null on the "remote" tab when there is no such service
    void ShowService(const ServiceKey& service_key);  // does nothing for a service without a page

private:
    BetterNotebook* MakeNotebook(wxWindow* parent);
    void PageChanged();

    GUIContext& context_;
    BetterNotebook* notebook_;
    BetterNotebook* local_notebook_;
    BetterNotebook* remote_notebook_;
    std::vector<ReviewServicePanel*> pages_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
