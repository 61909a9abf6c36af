#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/core/ClientConstants.h"
#include "client/media/lists/PageTopics.h"
#include "tests/support/gui/WindowTest.h"
#include "tests/support/web/TestSite.h"

class wxDialog;
class wxMenu;
class wxTopLevelWindow;

namespace tarvel::test {

using MenuPath = std::vector<std::string>;

// The real client on a library with something of everything: pictures, a video, tags, siblings, rating services, and a
// web site on this machine as the only one that it knows. A search page shows all files. External programs do nothing.
class SmallLibrary : public WindowTest {
protected:
    SmallLibrary();

    // The enabled commands, without those that would end the client or reach beyond the test.
    static std::vector<MenuPath> ListCommands(const wxMenu& menu);
    std::vector<MenuPath> ListMenuBarCommands();   // each begins with its menu's title
    void ChooseFromMenuBar(const MenuPath& path);  // does nothing if the item is gone

    std::vector<wxTopLevelWindow*> ListOtherFrames();  // shown, beside the main window and its popups
    static void Dismiss(wxDialog& dialog);             // by Escape, or by force if that leaves it open
    // Runs the event loop until no short job is left on the workers.
    void WaitUntilQuiet();

    TemporaryFolder outside_;
    TestSite site_;
    std::vector<Hash> hashes_;
};

}  // namespace tarvel::test
