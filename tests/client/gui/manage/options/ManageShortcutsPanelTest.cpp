#include <gmock/gmock.h>
#include <wx/uiaction.h>

#include "client/controller/Controller.h"
#include "client/core/commands/ShortcutsManager.h"
#include "client/core/services/Service.h"
#include "client/gui/manage/options/shortcuts/ManageShortcutsPanel.h"
#include "client/gui/manage/options/shortcuts/ShortcutPanel.h"
#include "client/gui/pages/viewer/CanvasPanel.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/MainMenuBar.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/tags/AutoCompleteDropdownTagsWrite.h"
#include "tests/support/gui/Controls.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/LayoutCheck.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;

class ShortcutsDialog : public PagesTest {
protected:
    ShortcutsDialog() { context().options().SetBoolean("advanced_mode", true); }

    void Manage(std::function<void(wxDialog&)> steps) {
        OnNextDialog([&](wxDialog& dialog) {
            ASSERT_TRUE(WaitFor([&] { return Find<ListCtrlBase>(dialog).GetCount() == 6; }));
            steps(dialog);
            Click(dialog, "apply");
        });
        ChooseFromMenuBar(MenuName::FILE, {"shortcuts"});
    }

    bool AwaitCustomSets(const std::vector<std::string>& names) {
        return WaitFor([&] { return context().shortcuts().GetCustomSetNames() == names; });
    }

    ServiceKey AddService(ServiceType type, const std::string& name, int num_stars = 0) {
        auto dictionary = GenerateDefaultServiceDictionary(type);
        if (num_stars) {
            dictionary.Set("num_stars", num_stars);
            dictionary.Set("allow_zero", false);
        }
        auto services = context().services().GetServices();
        services.push_back(GenerateService(ServiceKey(name), type, name, dictionary));
        client().controller().SetServices(services);
        return ServiceKey(name);
    }
};

TEST_F(ShortcutsDialog, ANewKeyWorksAtOnce) {
    Manage([](wxDialog& dialog) {
        Screenshot(dialog, "shortcut_sets");
        auto& sets = Find<ListCtrlBase>(dialog);
        sets.SetItemState(sets.FindItem(-1, "main_gui"), wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
        OnNextDialog([](wxDialog& set) {
            Screenshot(set, "shortcut_set");
            EXPECT_FALSE(Find<TextCtrl>(set).IsEnabled());
            OnNextDialog([](wxDialog& command) {
                ASSERT_EQ(FindAll<wxChoice>(command).size(), 1u);
                EXPECT_EQ(Find<wxChoice>(command).GetCount(), SHORTCUTS_MAIN_GUI_ACTIONS.size());
                PressKey(Find<ShortcutKeyboard>(command), WXK_ESCAPE, wxMOD_CONTROL);
                PressKey(Find<ShortcutKeyboard>(command), WXK_TAB);  // leads on to the next control
                Choose(Find<wxChoice>(command), "new_page_of_pages");
                Click(command, "apply");
            });
            Click(set, "add");
            Click(set, "apply");
        });
        RunPostedCalls();
        Click(dialog, "edit");
    });
    const Shortcut key(SHORTCUT_TYPE_KEYBOARD, WXK_ESCAPE, {SHORTCUT_MODIFIER_CTRL});
    EXPECT_TRUE(WaitFor([&] {
        return context().shortcuts().GetCommand({"main_gui"}, key) == ApplicationCommand("new_page_of_pages");
    }));
}

TEST_F(ShortcutsDialog, CustomSetsGetFreeNamesAndCanBeDeleted) {
    Manage([](wxDialog& dialog) {
        AnswerNextDialog("apply");
        Click(dialog, "add");
        OnNextDialog([](wxDialog& set) {
            Find<TextCtrl>(set).SetValue("media");
            Click(set, "apply");
            EXPECT_THAT(TakeMessageBoxes(), ElementsAre("That name is reserved--please pick another!"));
            Find<TextCtrl>(set).SetValue("new shortcuts");
            Click(set, "apply");
        });
        Click(dialog, "add");
    });
    EXPECT_TRUE(AwaitCustomSets({"new shortcuts", "new shortcuts (1)"}));

    Manage([](wxDialog& dialog) {
        Find<ListCtrlBase>(dialog, 1).SelectAll();
        AnswerNextDialog("yes", "Remove ");
        Click(dialog, "delete");
    });
    EXPECT_TRUE(AwaitCustomSets({}));
}

TEST_F(ShortcutsDialog, ViewersGoOnUsingARenamedSet) {
    constexpr const char* DEFAULTS = "default_media_viewer_custom_shortcuts";
    const auto name_set = [](const std::string& name) {
        OnNextDialog([name](wxDialog& set) {
            Find<TextCtrl>(set).SetValue(name);
            Click(set, "apply");
        });
    };
    Manage([&](wxDialog& dialog) {
        for (const char* name : {"rating", "tags"}) {
            name_set(name);
            Click(dialog, "add");
        }
    });
    ASSERT_TRUE(AwaitCustomSets({"rating", "tags"}));
    context().options().SetStringList(DEFAULTS, {"rating", "tags"});
    auto& viewer = Find<CanvasPanel>(frame());
    for (const char* name : {"rating", "tags"}) viewer.FlipActiveCustomShortcutName(name);

    Manage([&](wxDialog& dialog) {
        auto& sets = Find<ListCtrlBase>(dialog, 1);
        const auto select = [&](const char* name) {
            for (long row = 0; row < sets.GetItemCount(); ++row) sets.SetItemState(row, 0, wxLIST_STATE_SELECTED);
            sets.SetItemState(sets.FindItem(-1, name), wxLIST_STATE_SELECTED, wxLIST_STATE_SELECTED);
            RunPostedCalls();
        };
        for (const auto& [name, new_name] : {std::pair("rating", "stars"), {"stars", "my stars"}}) {
            select(name);
            name_set(new_name);
            Click(*sets.GetParent(), "edit");
        }
        select("tags");
        AnswerNextDialog("yes", "Remove ");
        Click(dialog, "delete");
    });
    ASSERT_TRUE(AwaitCustomSets({"my stars"}));
    EXPECT_THAT(context().options().GetStringList(DEFAULTS), ElementsAre("my stars"));
    EXPECT_TRUE(WaitFor([&] { return viewer.GetActiveCustomShortcutNames() == std::vector<std::string>{"my stars"}; }));
}

TEST_F(ShortcutsDialog, EveryKindOfCommandComesBackUnchanged) {
    const ServiceKey likes = AddService(LOCAL_RATING_LIKE, "likes");
    const ServiceKey one = AddService(LOCAL_RATING_NUMERICAL, "one star", 1);
    const ServiceKey five = AddService(LOCAL_RATING_NUMERICAL, "stars", 5);
    using Content = ApplicationCommand::Content;
    const ApplicationCommand::Data commands[] = {
        "zoom_in",
        Content{DEFAULT_LOCAL_TAG_SERVICE_KEY, CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_FLIP, "blue sky"},
        Content{likes, CONTENT_TYPE_RATINGS, CONTENT_UPDATE_SET, 0.0},
        Content{likes, CONTENT_TYPE_RATINGS, CONTENT_UPDATE_FLIP, nullptr},
        Content{one, CONTENT_TYPE_RATINGS, CONTENT_UPDATE_SET, 1.0},
        Content{five, CONTENT_TYPE_RATINGS, CONTENT_UPDATE_SET, nullptr},
        Content{five, CONTENT_TYPE_RATINGS, CONTENT_UPDATE_DECREMENT, 1},
        Content{five, CONTENT_TYPE_RATINGS, CONTENT_UPDATE_SET, 0.5},
    };
    EditShortcutAndCommandPanel* panel = nullptr;
    for (const auto& command : commands) {
        const ShortcutAndCommand value{{SHORTCUT_TYPE_MOUSE, SHORTCUT_MOUSE_MIDDLE}, ApplicationCommand(command)};
        panel = new EditShortcutAndCommandPanel(NewFrame(), context(), value, "mine");
        EXPECT_TRUE(panel->GetValue() == value) << value.second.ToString(context().services());
    }

    Show(panel);
    Screenshot(*panel, "shortcut_command");
    EXPECT_EQ(Find<wxSlider>(*panel).GetValue(), 3);
    panel->KeepFirstDescription();
    SendMouseEvent(Find<ShortcutMouseButton>(*panel), wxEVT_RIGHT_DOWN);
    EXPECT_EQ(panel->GetValue().first.ToString(), "right-click");
    EXPECT_TRUE(panel->HasChanges());
}

TEST_F(ShortcutsDialog, AnEnteredTagIsNotForgottenWithoutAQuestion) {
    const ShortcutAndCommand archive{{SHORTCUT_TYPE_KEYBOARD, 'Q'}, ApplicationCommand("archive_file")};
    OnNextDialog([](wxDialog& dialog) {
        Activate(dialog);
        wxTextCtrl& box = *Find<AutoCompleteDropdownTagsWrite>(dialog).GetTextCtrl();
        box.SetFocus();
        ASSERT_TRUE(WaitFor([&] { return box.HasFocus(); }));
        wxUIActionSimulator hand;
        hand.Text("cat");
        ASSERT_TRUE(WaitFor([&] { return box.GetValue() == "cat"; }));
        hand.Char(WXK_RETURN);
        ASSERT_TRUE(WaitFor([&] { return box.IsEmpty(); }));
        OnNextDialog([](wxDialog& question) {
            Screenshot(question, "question_shortcut");
            Click(question, "the tag");
        });
        Click(dialog, "apply");
    });
    const auto edited = EditInDialog<EditShortcutAndCommandPanel>(main_frame(), "edit", context(), archive, "mine");
    ASSERT_TRUE(edited);
    EXPECT_THAT(edited->second.ToString(context().services()), testing::HasSubstr("\"cat\" for my tags"));
}

}  // namespace

}  // namespace tarvel::client
