#pragma once

#include "client/downloader/domains/NetworkContext.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {

// Shows a network context, and edits it in a dialog with EditNetworkContextPanel. GUI thread only.
class NetworkContextButton : public BetterButton {
public:
    NetworkContextButton(wxWindow* parent, GUIContext& context, NetworkContext network_context,
                         std::optional<std::vector<NetworkContextType>> limited_types = std::nullopt,
                         bool allow_default = true);

    const NetworkContext& GetValue() const { return value_; }
    void SetValue(NetworkContext network_context);

private:
    void Edit();

    GUIContext& context_;
    NetworkContext value_;
    const std::optional<std::vector<NetworkContextType>> limited_types_;
    const bool allow_default_;
};

}  // namespace tarvel::client
