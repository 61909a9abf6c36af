#pragma once

#include <string>
#include <vector>

#include "client/gui/pages/notebook/Page.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/MainMenuBar.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::test {

// The fixture for tests of the main window and its pages. It begins with one search page, "files".
class PagesTest : public WindowTest {
protected:
    client::FrameGUI& frame() { return client().main_window(); }
    client::PagesNotebook& notebook() { return frame().notebook(); }

    // A search page on the deepest notebook. Returns when it shows its files.
    client::Page* NewPage(const std::string& name, const std::vector<Hash>& hashes = {});

    // The names of all tabs, with a star after the current page: "files, group[a, b*]".
    std::string DescribeTabs();

    void RunCommand(const std::string& action);  // as a shortcut of the main window would
    // Waits until the item is in the menu bar.
    void ChooseFromMenuBar(client::MenuName menu, const std::vector<std::string>& path);
};

// While it lives, the database is busy with one job.
class DatabaseHold {
public:
    explicit DatabaseHold(client::GUIContext& context);
    ~DatabaseHold();
};

}  // namespace tarvel::test
