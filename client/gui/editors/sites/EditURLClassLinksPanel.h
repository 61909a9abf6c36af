#pragma once

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// Edits which parser reads the pages of each URL class, and lists the classes that lead to an API URL instead.
class EditURLClassLinksPanel : public EditPanel<URLClassKeysToParserKeys> {
public:
    EditURLClassLinksPanel(wxWindow* parent, std::vector<URLClassPtr> url_classes, std::vector<PageParserPtr> parsers,
                           const URLClassKeysToParserKeys& links);

    URLClassKeysToParserKeys GetValue() override;

private:
    struct Link {
        URLClassPtr url_class;
        PageParserPtr parser;  // null if there is none
    };

    wxWindow* MakeLinksPage(wxWindow* parent);
    PageParserPtr FindParser(const URLClassKeysToParserKeys& links, const URLClass& url_class) const;
    void Edit();
    void Clear();
    void FillGaps();

    const std::vector<URLClassPtr> url_classes_;
    const std::vector<PageParserPtr> parsers_;
    BetterListCtrl<Link, &Link::url_class>* links_;
};

}  // namespace tarvel::client
