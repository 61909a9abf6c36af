#pragma once

#include "client/downloader/domains/CustomHeaders.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// Edits the custom HTTP headers of all network contexts. Of two rows for one header of one context, the later counts.
class EditNetworkContextCustomHeadersPanel : public EditPanel<NetworkContextsToCustomHeaderDicts> {
public:
    struct Header {
        NetworkContext network_context;
        std::string name;
        CustomHeader header;
    };
    using HeaderPtr = std::shared_ptr<const Header>;

    EditNetworkContextCustomHeadersPanel(wxWindow* parent, GUIContext& context, const Value& headers);

    Value GetValue() override;

private:
    HeaderPtr Edit(const Header& header);  // null on cancel
    void Add();
    void ShowHeaders(const Value& headers);

    GUIContext& context_;
    BetterListCtrl<HeaderPtr>* list_;
};

}  // namespace tarvel::client
