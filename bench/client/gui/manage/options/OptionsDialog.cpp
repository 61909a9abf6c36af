// How long the options dialog takes to open and to commit, beside a dialog that holds one label.

#include "bench/Stopwatch.h"
#include "client/gui/manage/options/ManageOptionsPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/controls/Kit.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

using namespace tarvel;
using namespace tarvel::client;

namespace {

double MeasureOpening(wxWindow* parent, const std::function<ResizingScrolledPanel*(wxWindow*)>& make_panel) {
    DialogManage dialog(parent, "benchmark");
    return MeasureMilliseconds([&] {
        dialog.SetPanel(make_panel(&dialog));
        dialog.Show();
        test::WaitUntilPainted(dialog);
    });
}

ResizingScrolledPanel* MakeFloor(wxWindow* parent) {
    auto* panel = new ReviewPanel(parent);
    panel->SetSizer(Column({new BetterStaticText(panel, "one label")}));
    return panel;
}

}  // namespace

int main() {
    test::StartToolkit();
    {
        test::TemporaryFolder folder;
        test::TestClient client(folder.path());
        wxWindow* parent = &client.main_window();
        const auto make_options = [&](wxWindow* dialog) { return new ManageOptionsPanel(dialog, client.context()); };

        fmt::print("a dialog with one label, until painted {:8.1f} ms\n", MeasureOpening(parent, MakeFloor));
        fmt::print("the options, the first time            {:8.1f} ms\n", MeasureOpening(parent, make_options));
        fmt::print("the options, again                     {:8.1f} ms\n", MeasureOpening(parent, make_options));

        DialogManage dialog(parent, "benchmark");
        ManageOptionsPanel* panel = make_options(&dialog);
        fmt::print("apply                                  {:8.1f} ms\n",
                   MeasureMilliseconds([&] { panel->CommitChanges(); }));
    }
    test::StopToolkit();
}
