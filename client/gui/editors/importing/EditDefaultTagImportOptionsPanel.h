#pragma once

#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class TagImportOptionsButton;

// Edits the tag import options that importers fall back on: for file posts, for watchable URLs, and for single URL
// classes. It lists the post and watchable classes that are linked to one of the parsers.
class EditDefaultTagImportOptionsPanel : public EditPanel<DefaultTagImportOptions> {
public:
    EditDefaultTagImportOptionsPanel(wxWindow* parent, GUIContext& context, const std::vector<URLClassPtr>& url_classes,
                                     const std::vector<PageParserPtr>& parsers, const URLClassKeysToParserKeys& links,
                                     const DefaultTagImportOptions& options);

    DefaultTagImportOptions GetValue() override;

protected:
    std::string DescribeValue() override;

private:
    using OptionsPtr = std::shared_ptr<const TagImportOptions>;

    ListRow GetRow(const URLClass& url_class) const;
    OptionsPtr FindOwnOptions(const URLClass& url_class) const;  // null if it has none
    OptionsPtr FindOptionsToCopy() const;
    void Paste();
    void Edit();
    void Clear();

    GUIContext& context_;
    std::map<Bytes, OptionsPtr> by_url_class_key_;
    TagImportOptionsButton* file_posts_;
    TagImportOptionsButton* watchables_;
    BetterListCtrl<URLClassPtr>* list_;
};

}  // namespace tarvel::client
