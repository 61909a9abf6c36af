#pragma once

namespace tarvel::client {

class NotebookTab;
class PagesNotebook;

// Shows the context menu of a notebook's tab, or of its empty tab strip if the tab is null. GUI thread only.
void ShowTabMenu(PagesNotebook& notebook, NotebookTab* tab);

}  // namespace tarvel::client
