#pragma once

#include "client/downloader/network/LoginScriptDomain.h"
#include "client/gui/editors/parsers/DefinitionList.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class GUIContext;

// Edits the list of all login scripts.
class EditLoginScriptsPanel : public EditPanel<std::vector<LoginScriptPtr>> {
public:
    EditLoginScriptsPanel(wxWindow* parent, GUIContext& context, const std::vector<LoginScriptPtr>& scripts);

    std::vector<LoginScriptPtr> GetValue() override { return scripts_->GetValue(); }

private:
    DefinitionList<LoginScriptDomain>* scripts_;
};

}  // namespace tarvel::client
