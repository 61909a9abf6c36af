#include "tests/support/gui/RealKeys.h"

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

}  // namespace tarvel::test
