#pragma once

#include "client/downloader/network/LookupNode.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"

namespace tarvel::client {

class GUIContext;

// The list of the children of a file lookup script or of one of its link nodes. The callables say what the children
// will be given. GUI thread only.
class EditNodes : public BetterListCtrlPanel {
public:
    using TextCallable = std::function<std::string()>;

    EditNodes(wxWindow* parent, GUIContext& context, const LookupNodes& nodes, TextCallable get_referral_url,
              TextCallable get_example_data);

    LookupNodes GetValue() const;

private:
    using NodePtr = std::shared_ptr<const SerialisableBase>;  // a ContentParser or a ParseNodeContentLink

    NodePtr RunEditor(const NodePtr& node, const char* title);  // null on cancel
    void AddNew(const NodePtr& node, const char* title);
    void Edit();

    GUIContext& context_;
    const TextCallable get_referral_url_;
    const TextCallable get_example_data_;
    SaneListCtrl<NodePtr>* list_;
};

}  // namespace tarvel::client
