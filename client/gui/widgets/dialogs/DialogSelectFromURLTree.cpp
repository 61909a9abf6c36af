#include "client/gui/widgets/dialogs/DialogSelectFromURLTree.h"

#include <fmt/format.h>
#include <wx/button.h>

#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

DialogSelectFromURLTree::DialogSelectFromURLTree(wxWindow* parent, const URLTree& tree)
    : Dialog(parent, "select items") {
    tree_ = new wxTreeListCtrl(this, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxTL_CHECKBOX | wxTL_NO_HEADER);
    tree_->AppendColumn("");
    tree_->SetMinSize({200, 200});
    tree_->Bind(wxEVT_TREELIST_ITEM_CHECKED, [this](wxTreeListEvent& event) {
        tree_->CheckItemRecursively(event.GetItem(), tree_->GetCheckedState(event.GetItem()));
    });

    const wxTreeListItem root = AppendTree(tree_->GetRootItem(), tree);
    tree_->CheckItemRecursively(root);
    tree_->Expand(root);

    SetContent(Column({Grow(tree_), ButtonRow({NewDialogButton(this, wxID_OK, "OK"),
                                               NewDialogButton(this, wxID_CANCEL, "Cancel")})}),
               {640, 640});
}

wxTreeListItem DialogSelectFromURLTree::AppendTree(wxTreeListItem parent, const URLTree& tree) {
    const wxTreeListItem item =
        tree_->AppendItem(parent, ToWx(fmt::format("{} - {}", tree.name, ToHumanBytes(tree.size))));
    if (tree.url) files_.emplace_back(item, *tree.url);
    for (const URLTree& child : tree.children) AppendTree(item, child);
    return item;
}

std::vector<std::string> DialogSelectFromURLTree::GetURLs() const {
    std::vector<std::string> urls;
    for (const auto& [item, url] : files_) {
        if (tree_->GetCheckedState(item) == wxCHK_CHECKED) urls.push_back(url);
    }
    return urls;
}

}  // namespace tarvel::client
