#pragma once

#include <string>
#include <utility>
#include <vector>

#include <wx/treelist.h>

#include "client/core/services/URLTree.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

// Lets the user tick files in a directory tree. A directory's tick goes to all that is in it; at first all are ticked.
class DialogSelectFromURLTree : public Dialog {
public:
    DialogSelectFromURLTree(wxWindow* parent, const URLTree& tree);

    std::vector<std::string> GetURLs() const;  // of the ticked files, in tree order

private:
    wxTreeListItem AppendTree(wxTreeListItem parent, const URLTree& tree);

    wxTreeListCtrl* tree_;
    std::vector<std::pair<wxTreeListItem, std::string>> files_;
};

}  // namespace tarvel::client
