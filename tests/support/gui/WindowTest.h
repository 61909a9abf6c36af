#pragma once

#include <optional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/gui/widgets/windows/GUIContext.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/LayoutCheck.h"
#include "tests/support/gui/TestClient.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::test {

// The fixture for tests of windows: each test gets a new library, and the real client running on it.
//
//     using NotesPanelTest = test::WindowTest;
//     TEST_F(NotesPanelTest, ShowsTheNotes) {
//         auto* panel = new NotesPanel(NewFrame(), context(), client().ImportPicture(1));
//         Show(panel);
//         ASSERT_TRUE(test::WaitFor([&] { return test::Find<wxTextCtrl>(*panel).IsEnabled(); }));
//         test::Screenshot(*panel, "notes");
//     }
//
// A toolkit warning or assertion, an error popup that the test does not take, and a dialog or message box that it does
// not expect all fail it.
class WindowTest : public testing::Test {
protected:
    WindowTest() { client_.emplace(folder_.path()); }

    TestClient& client() { return *client_; }
    client::GUIContext& context() { return client_->context(); }
    wxFrame* main_frame();  // the main window, as a parent for dialogs
    void Settle() { client_->Settle(); }

    // A hidden frame to put a window in. It is destroyed with the client.
    wxFrame* NewFrame();
    // Lets the window fill its frame, shows the frame at the given or else the best size, and checks the layout.
    void Show(wxWindow* window, wxSize size = wxDefaultSize);

    // Exits the client and starts it again on the same library.
    void Restart(TestClient::Wait wait = TestClient::Wait::FOR_SESSION);

    TemporaryFolder folder_;  // the database folder
    std::optional<TestClient> client_;
};

}  // namespace tarvel::test
