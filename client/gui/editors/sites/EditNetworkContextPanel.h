#pragma once

#include "client/downloader/domains/NetworkContext.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class BetterStaticText;
class CheckBox;
class TextCtrl;

using NetworkContextTypes = std::vector<NetworkContextType>;

// Chooses a network context: its type, and the domain, repository or subscription that it stands for. Without
// `limited_types` it offers every type that is in use.
class EditNetworkContextPanel : public EditPanel<NetworkContext> {
public:
    EditNetworkContextPanel(wxWindow* parent, GUIContext& context, const NetworkContext& network_context,
                            std::optional<NetworkContextTypes> limited_types = std::nullopt, bool allow_default = true);

    NetworkContext GetValue() override;

private:
    void ShowType();
    void ShowData(const NetworkContext& network_context);
    void AddSubscriptionNames(const std::set<std::string>& names);

    BetterChoice<NetworkContextType>* type_;
    BetterStaticText* description_;
    TextCtrl* domain_;
    BetterChoice<ServiceKey>* service_;
    BetterChoice<std::string>* subscription_;
    CheckBox* is_default_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
