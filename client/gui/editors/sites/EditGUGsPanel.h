#pragma once

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/gui/editors/parsers/DefinitionList.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// Edits all gallery URL generators, single and nested, in two lists that share one set of names.
class EditGUGsPanel : public EditPanel<std::vector<GUGPtr>> {
public:
    EditGUGsPanel(wxWindow* parent, const NetworkDomainManager& domains, const std::vector<GUGPtr>& gugs);

    // The single generators, then the nested ones without the members that are gone.
    std::vector<GUGPtr> GetValue() override;

private:
    using SinglePtr = std::shared_ptr<const GalleryURLGenerator>;
    using NestedPtr = std::shared_ptr<const NestedGalleryURLGenerator>;

    std::vector<GUGPtr> GetSingleGUGs() const;
    ListRow GetNestedRow(const NestedPtr& ngug) const;
    void DeleteGUGs();

    DefinitionList<GalleryURLGenerator>* gugs_;
    DefinitionList<NestedGalleryURLGenerator>* ngugs_;
};

}  // namespace tarvel::client
