#include "tests/support/gui/RealKeys.h"

#include <gdk/gdkx.h>
#include <gmock/gmock.h>
#include <wx/uiaction.h>

#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::test {

void PressEnterInNextDialog(std::string focused_button_label, std::string expected_text) {
    OnNextDialog([=](wxDialog& dialog) {
        EXPECT_THAT(GetTexts(dialog), testing::HasSubstr(expected_text));
        Activate(dialog);
        ASSERT_TRUE(WaitFor([&] { return FindControl(dialog, focused_button_label).HasFocus(); }))
            << "The focus is not on \"" << focused_button_label << "\".";
        wxUIActionSimulator().Char(WXK_RETURN);
        ASSERT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
    });
}

void HoldKey(int key) {
    struct KeyCounter : wxEventFilter {
        int FilterEvent(wxEvent& event) override {
            num_events += event.GetEventType() == wxEVT_CHAR_HOOK;
            return Event_Skip;
        }
        int num_events = 0;
    } counter;
    wxEvtHandler::AddFilter(&counter);
    XAutoRepeatOn(gdk_x11_get_default_xdisplay());  // the tests' display has it off
    wxUIActionSimulator user;
    user.KeyDown(key);
    EXPECT_TRUE(WaitFor([&] { return counter.num_events >= 5; }));
    user.KeyUp(key);
    XAutoRepeatOff(gdk_x11_get_default_xdisplay());
    wxEvtHandler::RemoveFilter(&counter);
}

}  // namespace tarvel::test
