#pragma once

#include "client/downloader/domains/URLClass.h"
#include "client/gui/editors/parsers/DefinitionList.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterStaticText;
class NetworkDomainManager;
class TextCtrl;

// Edits the list of all URL classes, and says which of them matches a URL that the user types.
class EditURLClassesPanel : public EditPanel<std::vector<URLClassPtr>> {
public:
    EditURLClassesPanel(wxWindow* parent, const std::vector<URLClassPtr>& url_classes);

    std::vector<URLClassPtr> GetValue() override;

private:
    std::string CheckURL(std::string_view url);

    TextCtrl* url_;
    BetterStaticText* verdict_;
    DefinitionList<URLClass>* url_classes_;

    // The checker's own manager. It is made anew only when the list has changed.
    std::shared_ptr<NetworkDomainManager> checker_;
    std::vector<URLClassPtr> checker_classes_;
};

}  // namespace tarvel::client
