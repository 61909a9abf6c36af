#pragma once

#include <functional>

#include "client/core/services/Service.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterButton;
class BetterStaticText;

// Shows whether an IPFS daemon runs and has its nocopy filestore on, and switches that on. It checks once by itself.
class IPFSDaemonStatusAndInteractionPanel : public StaticBox {
public:
    // `get_service` is asked before each request, on the GUI thread, and may veto.
    IPFSDaemonStatusAndInteractionPanel(wxWindow* parent, std::function<ServicePtr()> get_service);

private:
    struct Status {
        bool good;
        std::string text;
    };
    // Calls `ask` with the daemon on a worker, then `then`. An error becomes a status that begins with "Problem: ".
    template <class Ask>
    void AskDaemon(Ask ask, std::function<void(const Status&)> then);

    void CheckDaemon();
    void CheckNoCopy();
    void EnableNoCopy();

    const std::function<ServicePtr()> get_service_;
    BetterButton* check_daemon_;
    BetterStaticText* daemon_status_;
    BetterButton* check_nocopy_;
    BetterStaticText* nocopy_status_;
    BetterButton* enable_nocopy_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
