#pragma once

#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/network/upnp/NATPunch.h"

namespace tarvel::client {

class BetterStaticText;
class SpinCtrl;
class TextCtrl;

// A router has one mapping for each external port and protocol.
std::pair<int, std::string> GetUPnPMappingKey(const UPnPMapping& mapping);

// Lists and changes the port mappings of the local router. All calls to the router run on workers.
class DialogManageUPnP : public Dialog {
public:
    explicit DialogManageUPnP(wxWindow* parent);

private:
    void RefreshMappings();
    void FetchExternalIP();
    void ChangeMappings(std::function<void()> change);  // runs it on a worker, then refreshes

    void Add();
    void Edit();
    void Remove();

    BetterStaticText* status_;
    BetterListCtrlPanel* panel_;
    BetterListCtrl<UPnPMapping, &GetUPnPMappingKey>* list_;
    std::optional<std::string> external_ip_text_;  // set once it has been asked for
    WindowTasks tasks_{this};
};

// Edits a mapping. Its internal address stays as it is.
class DialogInputUPnPMapping : public Dialog {
public:
    DialogInputUPnPMapping(wxWindow* parent, const UPnPMapping& mapping);

    UPnPMapping GetInfo() const;

private:
    const std::string internal_client_;
    SpinCtrl* external_port_;
    BetterChoice<std::string>* protocol_;
    SpinCtrl* internal_port_;
    TextCtrl* description_;
    SpinCtrl* duration_;
};

}  // namespace tarvel::client
