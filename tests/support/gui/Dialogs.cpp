#include "tests/support/gui/Dialogs.h"

#include <deque>

#include <gmock/gmock.h>
#include <wx/modalhook.h>
#include <wx/wx.h>

#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "foundation/base/Exceptions.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/LayoutCheck.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::test {

namespace {

using Steps = std::function<void(wxDialog&)>;

class DialogHook : public wxModalDialogHook {
public:
    std::deque<Steps> expected;
    std::deque<std::vector<std::filesystem::path>> chooser_answers;
    std::deque<std::function<void(wxMenu&)>> menu_steps;
    Steps for_other_dialogs;
    std::function<void(wxMenu&)> for_other_menus;
    int num_running = 0;
    std::vector<std::string> message_boxes;

protected:
    int Enter(wxDialog* dialog) override {
        if (auto* box = dynamic_cast<wxMessageDialog*>(dialog)) {
            message_boxes.push_back(box->GetMessage().utf8_string());
            return wxID_OK;
        }
        if (expected.empty() && for_other_dialogs) {
            wxTheApp->CallAfter([weak = wxWeakRef<wxDialog>(dialog), steps = for_other_dialogs] {
                if (weak && weak->IsModal()) steps(*weak);
            });
            return wxID_NONE;
        }
        if (expected.empty()) {
            ADD_FAILURE() << "An unexpected dialog opened:\n" << GetTexts(*dialog);
            return wxID_CANCEL;
        }
        // The dialog is not modal yet, so the steps are posted into its event loop.
        ++num_running;
        wxTheApp->CallAfter([this, weak = wxWeakRef<wxDialog>(dialog), steps = std::move(expected.front())] {
            Run(weak, steps);
            --num_running;
        });
        expected.pop_front();
        return wxID_NONE;
    }

private:
    static void Run(const wxWeakRef<wxDialog>& dialog, const Steps& steps) {
        auto is_closed = [&] { return !dialog || !dialog->IsModal(); };
        if (!is_closed()) CheckLayout(*dialog);
        if (is_closed()) {
            ADD_FAILURE() << "The dialog closed before its steps could run.";
            return;
        }
        try {
            steps(*dialog);
            if (!testing::Test::HasFatalFailure() && WaitFor(is_closed, 20)) return;
            if (!is_closed()) ADD_FAILURE() << "The steps left this dialog open:\n" << GetTexts(*dialog);
        } catch (...) {
            ADD_FAILURE() << DescribeError().trace;
        }
        if (!is_closed()) dialog->EndModal(wxID_CANCEL);
    }
};

template <class T>
T TakeNext(std::deque<T>& queue, const std::string& failure) {
    if (queue.empty()) {
        ADD_FAILURE() << failure;
        return {};
    }
    T next = std::move(queue.front());
    queue.pop_front();
    return next;
}

DialogHook& GetHook() {
    static auto* hook = new DialogHook;  // never destroyed: the toolkit ends earlier
    return *hook;
}

}  // namespace

void OnNextDialog(Steps steps) {
    GetHook().expected.push_back(std::move(steps));
}

void AnswerNextDialog(std::string button_label, std::string expected_text) {
    OnNextDialog([=](wxDialog& dialog) {
        EXPECT_THAT(GetTexts(dialog), testing::HasSubstr(expected_text));
        Click(dialog, button_label);
    });
}

void CancelNextDialog(std::string expected_text) {
    OnNextDialog([=](wxDialog& dialog) {
        EXPECT_THAT(GetTexts(dialog), testing::HasSubstr(expected_text));
        PressKey(dialog, WXK_ESCAPE);
    });
}

void WaitForDialogs() {
    // Called from the steps of a dialog, it does not wait for those.
    const int num_outer = GetHook().num_running;
    EXPECT_TRUE(WaitFor([&] { return GetHook().expected.empty() && GetHook().num_running <= num_outer; }))
        << "An expected dialog did not open.";
}

std::vector<std::string> TakeMessageBoxes() {
    return std::exchange(GetHook().message_boxes, {});
}

void AnswerNextChooser(std::vector<std::filesystem::path> paths) {
    GetHook().chooser_answers.push_back(std::move(paths));
}

void OnNextMenu(std::function<void(wxMenu&)> steps) {
    GetHook().menu_steps.push_back(std::move(steps));
}

void ChooseFromNextMenu(std::vector<std::string> path) {
    OnNextMenu([path = std::move(path)](wxMenu& menu) { ChooseMenuItem(menu, path); });
}

void OnEveryOtherDialogAndMenu(Steps dialog_steps, std::function<void(wxMenu&)> menu_steps) {
    GetHook().for_other_dialogs = std::move(dialog_steps);
    GetHook().for_other_menus = std::move(menu_steps);
}

void StartWatchingDialogs() {
    client::DesktopHooks& desktop = client::GetDesktopHooks();
    desktop.show_message = [](const std::string&, const std::string& text) { GetHook().message_boxes.push_back(text); };
    desktop.choose_paths = [](const client::PathRequest& request) {
        if (GetHook().for_other_dialogs && GetHook().chooser_answers.empty())
            return std::vector<std::filesystem::path>();
        return TakeNext(GetHook().chooser_answers, "An unexpected chooser opened: " + request.message);
    };
    desktop.show_popup_menu = [](wxWindow*, wxMenu* menu) {
        if (GetHook().for_other_menus && GetHook().menu_steps.empty()) return GetHook().for_other_menus(*menu);
        if (auto steps = TakeNext(GetHook().menu_steps, "An unexpected menu opened.")) steps(*menu);
    };
    GetHook().Register();
}

void StopWatchingDialogs() {
    GetHook().Unregister();
    if (GetHook().for_other_dialogs) GetHook().message_boxes.clear();
    OnEveryOtherDialogAndMenu({}, {});
    client::GetDesktopHooks() = {};
    EXPECT_EQ(std::exchange(GetHook().chooser_answers, {}).size(), 0u) << "Expected choosers did not open.";
    EXPECT_EQ(std::exchange(GetHook().menu_steps, {}).size(), 0u) << "Expected menus did not open.";
    EXPECT_EQ(std::exchange(GetHook().expected, {}).size(), 0u) << "Expected dialogs did not open.";
    EXPECT_THAT(TakeMessageBoxes(), testing::IsEmpty()) << "These message boxes were not expected.";
}

}  // namespace tarvel::test
