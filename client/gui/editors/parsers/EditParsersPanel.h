#pragma once

#include "client/downloader/parsing/PageParser.h"
#include "client/gui/editors/parsers/DefinitionList.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class GUIContext;

// Edits the list of all page parsers.
class EditParsersPanel : public EditPanel<std::vector<PageParserPtr>> {
public:
    EditParsersPanel(wxWindow* parent, GUIContext& context, const std::vector<PageParserPtr>& parsers);

    std::vector<PageParserPtr> GetValue() override { return parsers_->GetValue(); }

private:
    DefinitionList<PageParser>* parsers_;
};

}  // namespace tarvel::client
