#include "client/gui/editors/sites/NetworkContextButton.h"

#include "client/gui/editors/sites/EditNetworkContextPanel.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

NetworkContextButton::NetworkContextButton(wxWindow* parent, GUIContext& context, NetworkContext network_context,
                                           std::optional<NetworkContextTypes> limited_types, bool allow_default)
    : BetterButton(parent, network_context.ToString(), [this] { Edit(); }),
      context_(context),
      value_(std::move(network_context)),
      limited_types_(std::move(limited_types)),
      allow_default_(allow_default) {}

void NetworkContextButton::SetValue(NetworkContext network_context) {
    value_ = std::move(network_context);
    SetText(value_.ToString());
}

void NetworkContextButton::Edit() {
    if (auto edited = EditInDialog<EditNetworkContextPanel>(this, "edit network context", context_, value_,
                                                            limited_types_, allow_default_)) {
        SetValue(std::move(*edited));
    }
}

}  // namespace tarvel::client
