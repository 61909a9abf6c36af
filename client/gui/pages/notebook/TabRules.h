#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/gui/pages/notebook/NotebookTab.h"

// The rules of a notebook's tabs, without windows.

namespace tarvel::client {

class ClientOptions;

// "name (1,234, 5/10)", as far as the options want each part.
std::string GetTabText(const std::string& name, const FileSummary& summary, bool is_importer,
                       const ClientOptions& options);

std::string GetNotebookStatus(size_t num_tabs, const FileSummary& summary);

// Where the option "default_new_page_goes" puts a new tab.
int GetDefaultInsertionIndex(const ClientOptions& options, std::optional<int> selected, int num_tabs);

// One line for each distinct reason, with the number of pages that gave it. Nullopt without reasons.
std::optional<std::string> GetCloseStatement(const std::vector<std::string>& reasons);

// The indices of the tabs in their new order. "Most files first" is the exact reverse of the other order, ties too.
std::vector<int> SortByFileCount(const std::vector<FileSummary>& summaries, bool most_first);

// A dragged tab, let go over the tab strip of a notebook.
struct TabDrop {
    enum class Spot { LEFT_EDGE, MIDDLE, RIGHT_EDGE };

    int num_tabs;
    std::optional<int> dragged = {};  // its index, if it is a tab of this notebook
    std::optional<int> target = {};   // the tab under the pointer
    Spot spot = Spot::MIDDLE;
    bool target_is_page_of_pages = false;
};
struct TabMove {
    int index;                 // the tab's index after the move
    bool into_target = false;  // instead, it becomes the last tab of the page of pages at this index
    bool operator==(const TabMove&) const = default;
};
std::optional<TabMove> GetTabMove(const TabDrop& drop);  // nullopt: the tab stays where it is

}  // namespace tarvel::client
