#pragma once

#include "client/gui/widgets/windows/Panels.h"
#include "foundation/network/repository/ServerService.h"

namespace tarvel::client {

class BandwidthRulesCtrl;
class CheckBox;
class NoneableBytesControl;
class NoneableSpinCtrl;
class SpinCtrl;
class TextCtrl;

// Edits one service of a server. Its traffic counts and its updates pass through unchanged.
class EditServersideService : public EditPanel<server::ServerServicePtr> {
public:
    EditServersideService(wxWindow* parent, const server::ServerService& service);

    server::ServerServicePtr GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    const server::ServerServicePtr service_;  // a copy
    TextCtrl* name_;
    SpinCtrl* port_;
    NoneableSpinCtrl* upnp_port_;
    BandwidthRulesCtrl* bandwidth_rules_;
    CheckBox* log_uploader_ips_ = nullptr;  // with the next, for file repositories
    NoneableBytesControl* max_storage_ = nullptr;
    BandwidthRulesCtrl* server_bandwidth_rules_ = nullptr;  // for the administration service
};

}  // namespace tarvel::client
