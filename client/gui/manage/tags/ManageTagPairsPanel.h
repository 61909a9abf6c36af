#pragma once

#include <set>
#include <string>
#include <vector>

#include "client/gui/widgets/windows/Panels.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

class GUIContext;
class ServiceNotebook;
class TagPairsPage;

// Edits tag siblings or parents, with a page for each service that the user may change, and writes on OK. The given
// tags are entered as old tags or children. GUI thread only.
class ManageTagPairsPanel : public ManagePanel {
public:
    void CommitChanges() override;
    bool HasChanges() override;

protected:
    ManageTagPairsPanel(wxWindow* parent, GUIContext& context, ContentType content_type,
                        const std::set<std::string>& tags);

private:
    GUIContext& context_;
    ServiceNotebook* notebook_;
    std::vector<TagPairsPage*> pages_;
};

class ManageTagSiblings : public ManageTagPairsPanel {
public:
    ManageTagSiblings(wxWindow* parent, GUIContext& context, const std::set<std::string>& tags = {})
        : ManageTagPairsPanel(parent, context, CONTENT_TYPE_TAG_SIBLINGS, tags) {}
};

class ManageTagParents : public ManageTagPairsPanel {
public:
    ManageTagParents(wxWindow* parent, GUIContext& context, const std::set<std::string>& tags = {})
        : ManageTagPairsPanel(parent, context, CONTENT_TYPE_TAG_PARENTS, tags) {}
};

}  // namespace tarvel::client
