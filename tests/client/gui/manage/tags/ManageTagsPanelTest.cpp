#include <wx/uiaction.h>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/downloader/network/ParseRootFileLookup.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/gui/manage/tags/ManageTagsPage.h"
#include "client/gui/manage/tags/ManageTagsPanel.h"
#include "client/gui/manage/tags/SuggestedTagsPanel.h"
#include "client/gui/pages/thumbnails/MediaPanelThumbnails.h"
#include "client/gui/pages/viewer/CanvasFrame.h"
#include "client/gui/pages/viewer/CanvasMediaListBrowser.h"
#include "client/gui/widgets/tags/ListBoxTagsAC.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/gui/widgets/windows/CanvasTopics.h"
#include "client/media/UndoManager.h"
#include "foundation/runtime/threads/Publisher.h"
#include "tests/client/gui/manage/tags/TaggingTest.h"
#include "tests/support/gui/RealKeys.h"
#include "tests/support/web/WebServer.h"

namespace tarvel::client {
namespace {

class ManageTagsPanelTest : public TaggingTest {
protected:
    bool Manage(std::function<void(wxDialog&)> steps, size_t num_files = 3) {
        OnNextDialog(std::move(steps));
        return ManageInDialog<ManageTagsPanel>(main_frame(), {"manage tags", "manage_tags_dialog"}, context(),
                                               LOCAL_FILE_SERVICE_KEY, ReadFiles(num_files));
    }
    static std::vector<std::string> GetRows(wxWindow& root) { return Find<ListBoxTagsSelection>(root).GetRowTexts(); }
    static void TurnPage(wxWindow& root) { Find<ServiceNotebook>(root).SelectRight(); }
    static void HardReplace(wxWindow& root, const std::string& scope) {
        const std::string text = "Hard-replace all applicable tags with their siblings and add missing parents.";
        OnNextMenu([scope](wxMenu& menu) { menu.SendEvent(menu.FindItemByPosition(scope == "all")->GetId()); });
        Click(root, text);
    }
};

TEST_F(ManageTagsPanelTest, TagsTheSelectionByKeyboardAndWritesOnlyOnOK) {
    AddTag(client(), "blue eyes", {hashes_[0]});
    AddSibling(client(), "samus", "character:samus aran");
    AddParent(client(), "character:samus aran", "series:metroid");
    auto& grid = Find<MediaPanelThumbnails>(*main_frame());
    grid.AddMediaResults(grid.GetPageKey(), db().Read(action::media_results, hashes_, true));
    PressKey(grid, 'A', wxMOD_CONTROL);

    OnNextDialog([&](wxDialog& dialog) {
        EXPECT_EQ(dialog.GetTitle(), "manage tags for 3 files");
        EXPECT_TRUE(WaitFor([&] { return Find<AutoCompleteDropdown>(dialog).GetTextCtrl()->HasFocus(); }));
        Type(dialog, "Samus");
        AnswerNextDialog("add \"blue eyes\" for 2 files", "delete \"blue eyes\" for 1 file");
        Type(dialog, "blue eyes");
        EXPECT_THAT(GetRows(dialog), ElementsAre("blue eyes (3)", "character:samus aran (3)", "series:metroid (3)"));
        Screenshot(dialog, "manage_tags");
        Type(dialog, "blue eyes");  // all have it, so it goes without a question
        Type(dialog, "blue eyes");
        EXPECT_THAT(ReadTags(1), IsEmpty());
        Type(dialog, "");
        RunPostedCalls();
    });
    grid.ProcessApplicationCommand(ApplicationCommand("manage_file_tags"));

    EXPECT_THAT(ReadTags(1), ElementsAre("blue eyes", "character:samus aran", "series:metroid"));
    EXPECT_THAT(db().Read(action::recent_tags, my_tags_.key), ElementsAre("blue eyes", "character:samus aran"));
}

// A shortcut may hold the old name of a tag, and the dialog can be told to keep it.
TEST_F(ManageTagsPanelTest, ARenamedTagBringsTheParentsOfItsNewName) {
    AddSibling(client(), "samus", "character:samus aran");
    AddParent(client(), "character:samus aran", "series:metroid");
    auto& grid = Find<MediaPanelThumbnails>(*main_frame());
    grid.AddMediaResults(grid.GetPageKey(), db().Read(action::media_results, hashes_, true));
    PressKey(grid, 'A', wxMOD_CONTROL);
    grid.ProcessApplicationCommand(ApplicationCommand(
        ApplicationCommand::Content{my_tags_.key, CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_SET, "samus"}));
    client().Settle();
    EXPECT_THAT(ReadTags(0), ElementsAre("samus", "series:metroid"));

    context().options().SetBoolean("replace_siblings_on_manage_tags", false);
    AddSibling(client(), "kitty", "cat");
    AddParent(client(), "cat", "animal");
    EXPECT_TRUE(Manage([&](wxDialog& dialog) {
        Type(dialog, "kitty");
        Type(dialog, "");
        RunPostedCalls();
    }));
    EXPECT_THAT(ReadTags(0), ElementsAre("animal", "kitty", "samus", "series:metroid"));
}

TEST_F(ManageTagsPanelTest, ATagGetsTheParentsThatWereMadeSinceItWasEntered) {
    AddParent(client(), "samus", "hero");
    EXPECT_TRUE(Manage([&](wxDialog& dialog) {
        Type(dialog, "samus");
        Type(dialog, "hero");  // takes it out again
        AddParent(client(), "samus", "series:metroid");
        Type(dialog, "");
        RunPostedCalls();
    }));
    EXPECT_THAT(ReadTags(0), ElementsAre("samus", "series:metroid"));
    client().context().publisher().pub(topic::undo);
    EXPECT_THAT(ReadTags(0), IsEmpty());
}

TEST_F(ManageTagsPanelTest, RealKeysTypeChooseAndApply) {
    AddTag(client(), "blue eyes", {hashes_[2]});
    EXPECT_TRUE(Manage(
        [&](wxDialog& dialog) {
            auto& box = Find<AutoCompleteDropdown>(dialog);
            Activate(dialog);
            EXPECT_TRUE(WaitFor([&] { return box.GetTextCtrl()->HasFocus(); }));
            wxUIActionSimulator input;
            input.Text("blu");
            EXPECT_TRUE(WaitFor([&] {
                return box.GetSearchResultsList()->GetRowTexts() == std::vector<std::string>{"blu", "blue eyes (1)"};
            }));
            input.Char(WXK_DOWN);
            input.Char(WXK_RETURN);
            input.Text("solo");
            input.Char(WXK_RETURN);
            input.Char(WXK_RETURN);
            EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
        },
        2));
    EXPECT_THAT(ReadTags(0), ElementsAre("blue eyes", "solo"));
}

TEST_F(ManageTagsPanelTest, WhoTypesOnAnswersNoQuestion) {
    for (const char* tag : {"odd", "sky"}) AddTag(client(), tag, {hashes_[0]});
    EXPECT_TRUE(Manage([&](wxDialog& dialog) {
        Activate(dialog);
        EXPECT_TRUE(WaitFor([&] { return Find<AutoCompleteDropdown>(dialog).GetTextCtrl()->HasFocus(); }));
        wxUIActionSimulator input;
        const auto type = [&](const char* tag, std::initializer_list<int> keys) {
            input.Text(tag);
            for (const int key : keys) input.Char(key);
        };
        const auto expect_answer = [&](wxDialog& question, std::initializer_list<int> keys) {
            Activate(question);
            type("", keys);
            EXPECT_TRUE(WaitFor([&] { return !question.IsModal(); }));
        };
        OnNextDialog([&](wxDialog& question) {
            Activate(question);
            type("red car", {WXK_RETURN});
            type("sk", {WXK_DOWN, WXK_RETURN, WXK_SPACE});
            RunPostedCalls();
            EXPECT_TRUE(question.IsModal());
            Click(question, "add \"odd\" for 2 files");
        });
        type("odd", {WXK_RETURN});
        WaitForDialogs();
        OnNextDialog([&](wxDialog& question) { expect_answer(question, {WXK_DOWN, WXK_RETURN}); });  // at once
        type("sky", {WXK_RETURN});
        WaitForDialogs();
        EXPECT_TRUE(WaitFor([&] { return GetRows(dialog).size() == 1; }));
        EXPECT_THAT(GetRows(dialog), ElementsAre("odd (3)"));
        Click(dialog, "apply");
    }));
}

// Enter would otherwise ask to remove all tags, or take back the suggestion.
TEST_F(ManageTagsPanelTest, WhoUsedTheMouseGoesOnTyping) {
    AddTag(client(), "old", {hashes_[0]});
    db().WriteSynchronous(action::push_recent_tags, my_tags_.key, std::vector<std::string>{"recent"});
    EXPECT_TRUE(Manage(
        [&](wxDialog& dialog) {
            Activate(dialog);
            wxUIActionSimulator input;
            const auto click = [&](wxWindow& window, wxPoint position, bool twice) {
                input.MouseMove(window.ClientToScreen(position));
                if (twice) {
                    input.MouseDblClick();
                } else {
                    ClickMouse();
                }
            };
            const auto type_on = [&](const char* tag, size_t num_tags) {
                auto& box = Find<AutoCompleteDropdown>(dialog);
                ASSERT_TRUE(WaitFor([&] { return dialog.IsActive() && box.GetTextCtrl()->HasFocus(); })) << tag;
                input.Text(tag);
                input.Char(WXK_RETURN);
                EXPECT_TRUE(WaitFor([&] { return GetRows(dialog).size() == num_tags; })) << tag;
            };
            AnswerNextDialog("yes", "Are you sure you want to remove these tags:");
            click(FindControl(dialog, "remove all/selected tags"), {9, 9}, false);
            WaitForDialogs();
            Activate(dialog);
            type_on("new", 1);

            input.Text("new");
            bool clicked = false;
            auto& tabs = Find<ServiceNotebook>(dialog);
            tabs.Bind(wxEVT_LEFT_DOWN, [&](wxMouseEvent& event) {
                clicked = true;
                event.Skip();
            });
            click(tabs, {40, 9}, false);  // the open one
            ASSERT_TRUE(WaitFor([&] { return clicked; }));
            RunPostedCalls();
            type_on("ish", 2);

            auto& suggestions = Find<ListBox>(Find<SuggestedTagsPanel>(dialog));
            ASSERT_TRUE(WaitFor([&] { return suggestions.HasValues(); }));
            click(suggestions, {9, 9}, true);
            type_on("newer", 4);
            input.Char(WXK_RETURN);
            EXPECT_TRUE(WaitFor([&] { return !dialog.IsModal(); }));
        },
        1));
    EXPECT_THAT(ReadTags(0), ElementsAre("new", "newer", "newish", "recent"));
}

TEST_F(ManageTagsPanelTest, CopyPasteRemoveAndCancel) {
    AddTag(client(), "page:10", {hashes_[0]});
    EXPECT_FALSE(Manage([&](wxDialog& dialog) {
        ToClipboard("Page:9\r\n\n page:10 \nseries:");
        Click(dialog, "Paste newline-separated tags from the clipboard into here.");
        Click(dialog, "Copy selected tags to the clipboard. If none are selected, copies all.");
        EXPECT_EQ(GetClipboardText(), "page:9\npage:10");

        Find<AutoCompleteDropdown>(dialog).GetTextCtrl()->Paste();  // the same tags again
        RunPostedCalls();

        context().options().SetBoolean("allow_remove_on_manage_tags_input", false);
        Type(dialog, "page:9");
        EXPECT_THAT(GetRows(dialog), ElementsAre("page:9 (3)", "page:10 (3)"));

        AnswerNextDialog("yes", "Are you sure you want to remove these tags:");
        Click(dialog, "remove all/selected tags");
        EXPECT_THAT(GetRows(dialog), IsEmpty());
        ChooseFromNextMenu({"show deleted"});
        Click(dialog, "options");
        EXPECT_THAT(GetRows(dialog), ElementsAre("page:9 (X3)", "page:10 (X3)"));

        AnswerNextDialog("yes", "You have uncommitted changes");
        Click(dialog, "cancel");
    }));
    EXPECT_THAT(ReadTags(0), ElementsAre("page:10"));
}

TEST_F(ManageTagsPanelTest, OnlyTagsThatStayBecomeRecentTags) {
    AddTag(client(), "elsewhere", {hashes_[2]});
    const auto enter = [&](const char* last_button) {
        Manage(
            [&](wxDialog& dialog) {
                for (const char* tag : {"kept", "typo", "elsewhere", "typo", "elsewhere"}) Type(dialog, tag);
                if (last_button == std::string("cancel")) AnswerNextDialog("yes", "You have uncommitted changes");
                Click(dialog, last_button);
            },
            1);
        return db().Read(action::recent_tags, my_tags_.key);
    };
    EXPECT_THAT(enter("cancel"), IsEmpty());
    EXPECT_THAT(enter("apply"), ElementsAre("kept"));
}

TEST_F(ManageTagsPanelTest, UndoOfARedoneEditKeepsTagsFromElsewhere) {
    const auto add = [](const Hashes& hashes) {
        return ContentUpdate(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"tag", hashes});
    };
    context().WriteContentUpdates({{my_tags_.key, {add({hashes_[0], hashes_[1]})}}});
    context().undo_manager().Undo();
    Write(my_tags_.key, {add({hashes_[1]})});
    context().undo_manager().Redo();
    EXPECT_THAT(ReadTags(0), ElementsAre("tag"));
    context().undo_manager().Undo();
    EXPECT_THAT(ReadTags(0), IsEmpty());
    EXPECT_THAT(ReadTags(1), ElementsAre("tag"));
}

TEST_F(ManageTagsPanelTest, RepositoryPetitionsAndHardReplace) {
    const ServiceKey key = AddRepository("remote").key;
    AddSibling(client(), "bad", "good");
    Write(key, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"bad", {hashes_[0]}}},
                {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"typo", {hashes_.begin(), hashes_.end()}}},
                {CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_PEND, MappingRow{"bad", {hashes_[1]}}}});
    Manage([&](wxDialog& dialog) {
        TurnPage(dialog);
        CancelNextDialog("Enter a reason for \"typo\" to be removed.");
        Type(dialog, "typo");
        EXPECT_FALSE(Find<ManageTagsPage>(dialog).HasChanges());
        AnswerNextDialog("mangled parse/typo");
        Type(dialog, "typo");
        EXPECT_EQ(Find<ManageTagsPage>(dialog).GetGroupsOfContentUpdates().at(0).at(0).GetReason(),
                  "mangled parse/typo");

        HardReplace(dialog, "this");
        AnswerNextDialog("do it", "REMOVE: bad (2)");
        HardReplace(dialog, "all");
        HardReplace(dialog, "all");
        EXPECT_THAT(TakeMessageBoxes(),
                    ElementsAre("No replacements seem to be needed.", "No replacements seem to be needed."));
        Click(dialog, "apply");
    });
    EXPECT_THAT(ReadTags(0, key, CONTENT_STATUS_PETITIONED), ElementsAre("bad", "typo"));
    EXPECT_THAT(ReadTags(1, key, CONTENT_STATUS_PENDING), ElementsAre("good"));
}

TEST_F(ManageTagsPanelTest, AServiceDeletedMeanwhileIsReportedBeforeAnythingIsWritten) {
    const ServiceKey key = AddRepository("remote", PERMISSION_ACTION_OVERRULE).key;
    Write(key, {{CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD, MappingRow{"typo", {hashes_.begin(), hashes_.end()}}}});
    Manage([&](wxDialog& dialog) {
        Type(dialog, "kept");
        TurnPage(dialog);
        Type(dialog, "typo");
        EXPECT_EQ(Find<ManageTagsPage>(dialog).GetGroupsOfContentUpdates().at(0).at(0).GetReason(), "admin");
        DeleteService(key);
        Click(dialog, "apply");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("\"remote\" has been deleted")));
        EXPECT_THAT(ReadTags(0), IsEmpty());
        Click(dialog, "apply");
    });
    EXPECT_THAT(ReadTags(0), ElementsAre("kept"));
}

TEST_F(ManageTagsPanelTest, TheFrameWritesAtOnceAndFollowsItsViewer) {
    const std::vector<MediaPtr> files = ReadFiles();
    auto* viewer = ShowInCanvasFrame<CanvasMediaListBrowser>(
        main_frame(), context(), GenerateKey(),
        MakeViewerList(context(), db().Read(action::media_results, hashes_, true)), hashes_[0]);
    ASSERT_TRUE(WaitFor([&] { return viewer->GetCurrentMedia() != nullptr; }));
    for (int time = 0; time < 2; ++time) viewer->ProcessApplicationCommand(ApplicationCommand("manage_file_tags"));
    wxTopLevelWindow& frame = *FindTopLevelWindow("manage tags");
    CheckLayout(frame);

    Type(frame, "first");
    Settle();
    EXPECT_THAT(ReadTags(0), ElementsAre("first"));
    EXPECT_THAT(GetRows(frame), ElementsAre("first (1)"));

    auto& input = Find<AutoCompleteDropdown>(frame);
    ASSERT_TRUE(WaitFor([&] { return !input.IsFetching(); }));
    PressKey(*input.GetTextCtrl(), WXK_PAGEDOWN);
    ASSERT_TRUE(WaitFor([&] { return GetRows(frame).empty(); }));
    context().publisher().pub(topic::canvas_new_display_media, GenerateKey(), files[0]);
    AddTag(client(), "from elsewhere", {hashes_[1]});
    EXPECT_THAT(GetRows(frame), ElementsAre("from elsewhere (1)"));

    Type(frame, "");
    EXPECT_TRUE(WaitFor([] { return !FindTopLevelWindow("manage tags"); }));

    // The viewer closes while its frame asks a question.
    viewer->ProcessApplicationCommand(ApplicationCommand("manage_file_tags"));
    OnNextDialog([&](wxDialog&) {
        viewer->GetParent()->Close();
        RunPostedCalls();
    });
    Click(*FindTopLevelWindow("manage tags"), "remove all/selected tags");
    EXPECT_THAT(ReadTags(1), ElementsAre("from elsewhere"));
}

TEST_F(ManageTagsPanelTest, NoFileGetsTheTagsThatAreTypedWhileTheViewerShowsNone) {
    auto* viewer = ShowInCanvasFrame<CanvasMediaListBrowser>(
        main_frame(), context(), GenerateKey(),
        MakeViewerList(context(), db().Read(action::media_results, hashes_, true)), hashes_[0]);
    ASSERT_TRUE(WaitFor([&] { return viewer->GetCurrentMedia() != nullptr; }));
    viewer->ProcessApplicationCommand(ApplicationCommand("manage_file_tags"));
    wxTopLevelWindow& frame = *FindTopLevelWindow("manage tags");
    Type(frame, "first");
    Settle();

    const auto set_action = [&](MediaViewerAction action) {
        const Mime mime = ReadFiles()[0]->GetMime();
        MediaViewOptions options = context().options().GetMediaViewOptions(mime);
        options.media_action = action;
        context().options().SetMediaViewOptions(mime, options);
        context().publisher().pub(topic::canvas_show_next, viewer->GetCanvasKey());
        Settle();
    };
    set_action(MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY);
    ASSERT_EQ(viewer->GetCurrentMedia(), nullptr);
    EXPECT_THAT(GetRows(frame), IsEmpty());
    Type(frame, "second");
    Settle();
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("shows no file")));

    set_action(MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL);
    Type(frame, "third");
    EXPECT_THAT(ReadTags(0), ElementsAre("first"));
    EXPECT_THAT(ReadTags(1), IsEmpty());
    EXPECT_THAT(ReadTags(2), ElementsAre("third"));
}

TEST_F(ManageTagsPanelTest, Suggestions) {
    WebServer site;
    site.Serve("/lookup*", {.body = "<p><i>looked up</i></p>"});
    const auto italics =
        std::make_shared<ParseFormulaHTML>(std::vector{ParseRuleHTML({.tag_name = "i"})}, HTML_CONTENT_STRING);
    const ParseRootFileLookup script("site", {.url = site.GetURL("/lookup"),
                                              .file_identifier_type = FILE_IDENTIFIER_TYPE_USER_INPUT,
                                              .file_identifier_arg_name = "q",
                                              .children = {ContentParser("tags", TagContent{}, italics)}});
    db().WriteSynchronous(action::serialisables_overwrite, {SERIALISABLE_TYPE_PARSE_ROOT_FILE_LOOKUP},
                          {StoredObject::From(script)});
    AddTag(client(), "shared", {hashes_[0], hashes_[1]});
    AddTag(client(), "related", {hashes_[1]});
    db().WriteSynchronous(action::push_recent_tags, my_tags_.key, std::vector<std::string>{"recent"});
    ClientOptions& options = context().options();
    options.SetSuggestedTagsFavourites(my_tags_.key, {"favourite"});
    options.SetBoolean("show_related_tags", true);
    options.SetBoolean("show_file_lookup_script_tags", true);
    options.SetNoneableString("suggested_tags_layout", "something else");

    Manage(
        [&](wxDialog& dialog) {
            auto& suggestions = Find<SuggestedTagsPanel>(dialog);
            const auto show = [&](const std::string& name) {
                EXPECT_TRUE(suggestions.TakeFocusForUser("show_and_focus_manage_tags_" + name + "_tags"));
            };
            for (const char* name : {"favourite", "related", "recent"}) {
                show(name);
                ASSERT_TRUE(WaitFor([&] { return Find<ListBox>(suggestions).HasValues(); })) << name;
                show(name);
                PressKey(Find<ListBox>(suggestions), WXK_RETURN);
            }
            Click(suggestions, "clear");
            EXPECT_TRUE(WaitFor([&] { return !Find<ListBox>(suggestions).HasValues(); }));

            show("file_lookup_script");
            ASSERT_TRUE(WaitFor([&] { return FindControl(suggestions, "fetch tags").IsEnabled(); }));
            OnNextDialog([](wxDialog& question) {
                Find<wxTextCtrl>(question).SetValue("7");
                Click(question, "ok");
            });
            Click(suggestions, "fetch tags");
            ASSERT_TRUE(WaitFor([&] { return FindControl(suggestions, "add all").IsEnabled(); }));
            Click(suggestions, "add all");
            CheckLayout(dialog);
            Screenshot(dialog, "manage_tags_suggestions");
            Click(dialog, "apply");
        },
        1);
    EXPECT_THAT(ReadTags(0), ElementsAre("favourite", "looked up", "recent", "related", "shared"));

    options.SetNoneableString("suggested_tags_layout", "columns");
    Manage([&](wxDialog& dialog) {
        EXPECT_EQ(FindAll<SuggestionPanel>(dialog).size(), 2u);  // of several files: favourites and recent tags
        Click(dialog, "cancel");
    });
    options.SetSuggestedTagsFavourites(my_tags_.key, {});
    options.SetNoneableString("suggested_tags_layout", "notebook");
    options.SetInteger("suggested_tags_width", 20);
    Manage([&](wxDialog& dialog) {
        CheckLayout(dialog);
        Screenshot(dialog, "manage_tags_narrow_suggestions");
        Click(dialog, "cancel");
    });
    options.SetNoneableInteger("num_recent_tags", std::nullopt);
    Manage([&](wxDialog& dialog) {
        EXPECT_THAT(FindAll<SuggestedTagsPanel>(dialog), IsEmpty());
        Click(dialog, "cancel");
    });
}

}  // namespace
}  // namespace tarvel::client
