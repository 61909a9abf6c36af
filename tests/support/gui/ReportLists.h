#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include <wx/listctrl.h>

#include "client/gui/widgets/lists/ListCtrlBase.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Toolkit.h"

// Reading and using the first report list below a window. Rows are named by the text of their first column.
namespace tarvel::test {

inline std::vector<std::string> GetListColumn(wxWindow& root, int column = 0) {
    auto& list = Find<client::ListCtrlBase>(root);
    std::vector<std::string> texts;
    for (int row = 0; row < list.GetItemCount(); ++row) texts.push_back(client::FromWx(list.GetCellText(row, column)));
    return texts;
}

// Makes these rows the selection, and lets the buttons follow.
inline void SelectListRows(wxWindow& root, const std::vector<std::string>& names) {
    auto& list = Find<wxListCtrl>(root);
    const std::vector<std::string> texts = GetListColumn(root);
    list.SetItemState(-1, 0, wxLIST_STATE_SELECTED);
    for (const std::string& name : names) {
        const auto found = std::ranges::find(texts, name);
        if (found == texts.end()) throw std::runtime_error("No such row: " + name);
        list.SetItemState(found - texts.begin(), wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
    }
    RunPostedCalls();
}

inline void ActivateListRows(wxWindow& root) {
    auto& list = Find<wxListCtrl>(root);
    wxListEvent event(wxEVT_LIST_ITEM_ACTIVATED, list.GetId());
    list.ProcessWindowEvent(event);
    RunPostedCalls();
}

inline void ShowListMenu(wxWindow& root) {
    auto& list = Find<wxListCtrl>(root);
    wxContextMenuEvent event(wxEVT_CONTEXT_MENU, list.GetId());
    list.ProcessWindowEvent(event);
    RunPostedCalls();
}

}  // namespace tarvel::test
