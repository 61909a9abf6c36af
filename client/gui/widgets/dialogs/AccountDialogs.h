#pragma once

#include "client/downloader/services/ServerAdministration.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "client/gui/widgets/windows/WindowTasks.h"

// An administrator's dialogs about the accounts of a service. They open at once, and ask the server on a worker.

namespace tarvel::client {

class SpinCtrl;

// Its OK asks the server for new registration keys, which a ShowKeys window then shows.
class DialogGenerateNewAccounts : public Dialog {
public:
    DialogGenerateNewAccounts(wxWindow* parent, GUIContext& context, const ServiceKey& service_key);

private:
    bool ReadyToClose(int value) override;

    GUIContext& context_;
    const ServerAdministration server_;
    SpinCtrl* num_;
    BetterChoice<Bytes>* account_type_;
    BetterChoice<std::optional<int64_t>>* lifetime_;
    WindowTasks tasks_{this};
};

// Shows what the server knows about accounts. Servers have no request that changes an account, so the controls for that
// are disabled.
class DialogModifyAccounts : public Dialog {
public:
    DialogModifyAccounts(wxWindow* parent, const ServiceKey& service_key, const std::vector<Bytes>& account_keys);

private:
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
