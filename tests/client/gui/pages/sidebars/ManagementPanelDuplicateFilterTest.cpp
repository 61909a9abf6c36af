#include "client/core/commands/ShortcutsManager.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/jobs/JobKey.h"
#include "client/gui/pages/commands/DuplicateCommands.h"
#include "client/gui/pages/commands/DuplicateRelationCommands.h"
#include "client/gui/pages/notebook/Page.h"
#include "client/gui/pages/sidebars/DuplicatePreparationPanel.h"
#include "client/gui/pages/sidebars/ManagementPanelDuplicateFilter.h"
#include "client/gui/pages/thumbnails/MediaPanel.h"
#include "client/gui/pages/viewer/CanvasFilterDuplicates.h"
#include "client/gui/pages/viewer/MediaContainer.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/lists/ListCtrlBase.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/rendering/RenderedImageCache.h"
#include "tests/client/gui/pages/viewer/ViewerFixture.h"
#include "tests/support/client/FakeFile.h"
#include "tests/support/gui/PagesTest.h"
#include "tests/support/gui/Tagging.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// A picture, a recompressed and a smaller copy of it, and an unrelated one, on a duplicates page.
class DuplicatesPageTest : public ViewerFixture {
protected:
    DuplicatesPageTest() {
        context().options().SetFrameLocation("media_viewer", {true, true, {{1200, 700}}, {{20, 20}}});
        recompressed_ = Make("recompressed.jpg", "mandelbrot=s=640x480", "-frames:v 1 -q:v 14");
        smaller_ = Make("smaller.jpg", "mandelbrot=s=640x480,scale=320:240", "-frames:v 1 -q:v 14");
        best_ = Make("best.jpg", "mandelbrot=s=640x480", "-frames:v 1 -q:v 2");
        unrelated_ = Make("unrelated.jpg", "testsrc2=s=640x480");
        page_ = client().main_window().notebook().NewPageDuplicateFilter();
        WaitForText(panel(), "0 potential pairs.");
    }

    ManagementPanel& panel() { return *page_->GetManagementPanel(); }
    void SelectTab(int index) { Find<BetterNotebook>(panel()).SetSelection(index); }
    void SearchForPairs() {
        context().db().WriteSynchronous(action::maintain_similar_files_search_for_potential_duplicates, 8, nullptr,
                                        std::nullopt);
    }
    void FindPairs() {
        SearchForPairs();
        Click(panel(), "refresh the count");
        WaitForText(panel(), "3 potential pairs.");
    }

    void LaunchFilter() {
        Click(panel(), "launch the filter");
        filter_ = &dynamic_cast<CanvasFilterDuplicates&>(*FindViewer()->GetCanvas());
        WaitUntilReady(*filter_);
        WaitForPair();
    }
    void WaitForPair() {
        EXPECT_TRUE(WaitFor([&] { return filter_->GetCurrentMedia() != nullptr; }));
    }
    MediaResultPtr GetShown() { return filter_->GetCurrentMedia()->GetMediaResult(); }
    void Press(const std::string& label) {
        EXPECT_TRUE(WaitFor([&] { return !filter_->IgnoresClicks(); }));
        Settle();
        Click(*filter_, label);
        Settle();
    }

    void AddMetadata(const MediaResultPtr& file, const std::string& name, double rating) {
        const Hashes hashes{file->GetHash()};
        AddTag(client(), name, {file->GetHash()});
        WriteContentUpdatesSynchronous(
            context().db(),
            {{stars_, {ContentUpdate(CONTENT_TYPE_RATINGS, CONTENT_UPDATE_ADD, RatingRow{rating, hashes})}},
             {COMBINED_LOCAL_FILE_SERVICE_KEY,
              {ContentUpdate(CONTENT_TYPE_URLS, CONTENT_UPDATE_ADD,
                             URLsRow{{"https://example.com/" + name}, hashes})}}});
    }
    void MergeRatingsToo() {
        auto options =
            std::make_shared<DuplicateActionOptions>(*context().options().GetDuplicateActionOptions(DUPLICATE_BETTER));
        options->rating_actions = {{stars_, CONTENT_MERGE_ACTION_COPY}};
        context().options().SetDuplicateActionOptions(DUPLICATE_BETTER, options);
    }
    static std::vector<std::string> GetTags(const MediaResultPtr& file) {
        std::vector<std::string> tags;
        for (const auto& tag : file->GetTagsManager()->GetCurrent()) tags.emplace_back(tag);
        return tags;
    }
    std::vector<MediaResultPtr> GetTrashed() {
        Settle();
        std::vector<MediaResultPtr> files{best_, recompressed_, smaller_, unrelated_};
        std::erase_if(files, [](auto& file) { return !file->GetLocationsManager()->IsTrashed(); });
        return files;
    }
    FileDuplicateInfo GetInfo(const MediaResultPtr& file) {
        return context().db().Read(action::file_duplicate_info, COMBINED_LOCAL_FILE_SERVICE_KEY, file->GetHash());
    }
    static void SelectFromNextList(const std::string& label) {
        OnNextDialog([label](wxDialog& dialog) {
            EXPECT_TRUE(Find<wxListBox>(dialog).SetStringSelection(label)) << label;
            Click(dialog, "apply");
        });
    }

    MediaResultPtr best_, recompressed_, smaller_, unrelated_;
    Page* page_;
    CanvasFilterDuplicates* filter_ = nullptr;
};

TEST(SimilarFilesProgressTest, CountsFilesSearchedAtLeastThatFar) {
    const SimilarFilesStatus status{{std::nullopt, 10}, {4, 30}, {8, 60}};
    for (const auto& [distance, searched] : {std::pair(0, 90), {4, 90}, {8, 60}, {9, 0}}) {
        EXPECT_EQ(GetSimilarFilesProgress(status, distance).searched, searched);
        EXPECT_EQ(GetSimilarFilesProgress(status, distance).total, 100);
    }
}

TEST_F(DuplicatesPageTest, FromTheSearchToOneFileWithAllMetadata) {
    AddRatingServices();
    MergeRatingsToo();
    AddMetadata(recompressed_, "recompressed", 0.4);
    AddMetadata(smaller_, "smaller", 0.8);
    const wxControl& launch = FindControl(panel(), "launch the filter");
    EXPECT_FALSE(launch.IsEnabled());
    main_frame()->SetSize(1366, 768);
    EXPECT_TRUE(WaitFor([&] { return panel().GetScreenRect().Contains(launch.GetScreenRect()); }));
    EXPECT_FALSE(Find<wxCheckBox>(panel()).IsEnabled());

    SelectTab(0);
    WaitForText(panel(), "Have not yet searched at this distance.");
    EXPECT_TRUE(WaitFor([&] { return panel().GetVirtualSize().y <= panel().GetClientSize().y; }));
    EXPECT_EQ(Find<BetterNotebook>(panel()).GetPageText(0), "preparation (needs work)");
    ChooseFromNextMenu({"speculative"});
    Click(panel(), "exact match");
    Screenshot(*main_frame(), "duplicates_preparation");
    {
        std::optional<DatabaseHold> hold(std::in_place, context());  // until the progress dialog is there
        OnNextDialog([&](wxDialog& dialog) {
            hold.reset();
            EXPECT_TRUE(WaitFor([&] { return !dialog.IsShown(); }));
        });
        Click(panel(), "search for potential duplicates");
        WaitForDialogs();
    }
    WaitForText(panel(), "All potential duplicates found at this distance.");
    SelectTab(1);
    WaitForText(panel(), "3 potential pairs.");
    Screenshot(*main_frame(), "duplicates_filtering");
    EXPECT_LE(panel().GetVirtualSize().x, panel().GetClientSize().x);

    LaunchFilter();
    WaitForText(*filter_, "KB");
    Screenshot(*filter_, "duplicate_filter");

    // The first batch pairs the first import with each of the others. A wrong decision is taken back.
    ASSERT_EQ(GetShown(), best_);
    Run(*filter_, "duplicate_filter_skip");
    WaitForPair();
    Run(*filter_, "view_next");
    ASSERT_EQ(GetShown(), smaller_);
    AnswerNextDialog("go back", "commit 1 decision and continue?");
    Press("this is better, and delete the other");
    WaitForDialogs();
    WaitForPair();
    EXPECT_EQ(filter_->GetIndexString(), "A - 2/2");
    ASSERT_EQ(GetShown(), recompressed_);

    OnNextDialog([&](wxDialog& dialog) {
        EXPECT_THAT(GetTrashed(), IsEmpty());
        EXPECT_THAT(GetTags(recompressed_), ElementsAre("recompressed"));
        EXPECT_TRUE(GetInfo(smaller_).is_king);
        Click(dialog, "commit and continue");
    });
    Press("this is better, and delete the other");
    WaitForDialogs();

    WaitForPair();
    ASSERT_EQ(GetShown(), best_);
    AnswerNextDialog("commit and continue");
    PressKey(*filter_, WXK_SPACE);
    ASSERT_TRUE(WaitUntilClosed());
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("All pairs have been filtered!"));

    EXPECT_THAT(GetTrashed(), ElementsAre(recompressed_, smaller_));
    EXPECT_THAT(GetTags(best_), UnorderedElementsAre("recompressed", "smaller"));
    EXPECT_EQ(best_->GetRatingsManager()->GetRating(stars_), 0.8);
    EXPECT_THAT(best_->GetLocationsManager()->urls,
                ElementsAre("https://example.com/recompressed", "https://example.com/smaller"));
    EXPECT_EQ(GetInfo(best_), (FileDuplicateInfo{true, {{DUPLICATE_MEMBER, 2}}}));
    WaitForText(panel(), "0 potential pairs.");
}

TEST_F(DuplicatesPageTest, ComingBackShowsWhatHasChangedMeanwhile) {
    SelectTab(0);
    WaitForText(panel(), "Have not yet searched at this distance.");
    PagesNotebook& notebook = client().main_window().notebook();
    notebook.NewPageQuery({LOCAL_FILE_SERVICE_KEY});
    SearchForPairs();
    notebook.ShowPage(page_);
    WaitForText(panel(), "All potential duplicates found at this distance.");
}

TEST_F(DuplicatesPageTest, FlippingKeepsZoomAndPositionAndClosingAsks) {
    FindPairs();
    LaunchFilter();
    const MediaResultPtr first_shown = GetShown();
    const wxRect fitted = Find<MediaContainer>(*filter_).GetRect();
    for (const char* command : {"zoom_out", "pan_left"}) Run(*filter_, command);
    const wxRect moved = Find<MediaContainer>(*filter_).GetRect();
    Run(*filter_, "view_next");
    EXPECT_EQ(filter_->GetIndexString(), "B - 1/2");
    EXPECT_EQ(Find<MediaContainer>(*filter_).GetRect(), moved);

    Press("they are related alternates");
    WaitForPair();
    EXPECT_EQ(filter_->GetIndexString(), "A - 2/2");
    EXPECT_EQ(Find<MediaContainer>(*filter_).GetRect(), fitted);
    SendMouseEvent(*filter_, wxEVT_MIDDLE_DOWN);
    EXPECT_EQ(GetShown(), first_shown);

    Press("they are the same quality");
    WaitForPair();
    AnswerNextDialog("forget", "commit 1 decision?");
    PressKey(*filter_, WXK_ESCAPE);
    ASSERT_TRUE(WaitUntilClosed());
    EXPECT_EQ(GetInfo(first_shown), (FileDuplicateInfo{true, {{DUPLICATE_POTENTIAL, 2}}}));

    LaunchFilter();
    const MediaResultPtr deleted = GetShown();
    SelectFromNextList("not related/false positive");
    AnswerNextDialog("delete this one");
    AnswerNextDialog("commit", "commit 1 decision?");
    Run(*filter_, "duplicate_filter_custom_action");
    WaitForPair();
    PressKey(*filter_, WXK_ESCAPE);
    ASSERT_TRUE(WaitUntilClosed());
    EXPECT_THAT(GetTrashed(), ElementsAre(deleted));
    EXPECT_EQ(GetInfo(deleted).counts[DUPLICATE_FALSE_POSITIVE], 1);
}

TEST_F(DuplicatesPageTest, AFileDeletedElsewhereNeverCausesADecision) {
    FindPairs();
    LaunchFilter();
    const MediaResultPtr shown = GetShown();
    ASSERT_TRUE(WaitFor([&] { return context().image_cache().GetImageRenderer(*shown)->IsReady(); }));
    SelectFromNextList("not related/false positive");
    OnNextDialog([&](wxDialog& dialog) {
        for (const ServiceKey& service_key : {LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY}) {
            WriteContentUpdatesSynchronous(
                context().db(),
                {{service_key, {ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{shown->GetHash()})}}});
        }
        Settle();
        Click(dialog, "delete the other");
    });
    Run(*filter_, "duplicate_filter_custom_action");
    WaitForPair();
    EXPECT_EQ(filter_->GetIndexString(), "A - 1/1");
    PressKey(*filter_, WXK_ESCAPE);  // it has nothing to ask about
    ASSERT_TRUE(WaitUntilClosed());
    EXPECT_THAT(GetTrashed(), IsEmpty());
}

TEST_F(DuplicatesPageTest, BackspaceGoesBackUnlessAShortcutHasIt) {
    FindPairs();
    LaunchFilter();
    Run(*filter_, "duplicate_filter_alternates");
    WaitForPair();
    EXPECT_EQ(filter_->GetIndexString(), "A - 2/2");
    PressKey(*filter_, WXK_BACK);
    WaitForPair();
    EXPECT_EQ(filter_->GetIndexString(), "A - 1/2");

    ShortcutSet set("duplicate_filter");
    set.SetCommand({SHORTCUT_TYPE_KEYBOARD, SHORTCUT_KEY_BACK}, ApplicationCommand("duplicate_filter_skip"));
    context().db().WriteSynchronous(action::write_serialisable, StoredObject::From(set));
    context().shortcuts().RefreshShortcuts();
    PressKey(*filter_, WXK_BACK);
    WaitForPair();
    EXPECT_EQ(filter_->GetIndexString(), "A - 2/2");
}

TEST_F(DuplicatesPageTest, DeletingByHandActsAtOnceAndSkipsThePair) {
    FindPairs();
    LaunchFilter();
    ChangeLegacyOptions([](LegacyOptions& options) { options.confirm_trash = false; });
    AnswerNextDialog("delete just this one");
    PressKey(*filter_, WXK_DELETE);
    EXPECT_TRUE(WaitFor([&] { return best_->GetLocationsManager()->IsTrashed(); }));
    WaitForPair();
    Run(*filter_, "duplicate_filter_back");  // refused, because the batch holds only a skip
    EXPECT_EQ(filter_->GetIndexString(), "A - 2/2");
    EXPECT_THAT(GetTrashed(), ElementsAre(best_));
}

TEST_F(DuplicatesPageTest, TheGridSetsAndDissolvesRelationships) {
    FindPairs();
    Click(panel(), "show some random potential pairs");
    ASSERT_TRUE(WaitFor([&] { return page_->GetMedia().size() == 3; }));
    const std::vector<MediaResultPtr> similar{best_, recompressed_, smaller_};
    for (const auto& file : similar) AddTag(client(), "of " + file->GetHash().ToHex(), {file->GetHash()});
    Settle();
    AnswerNextDialog("yes", "The 3 files will get each other's tags.");
    Click(panel(), "set current media as duplicates of the same quality");
    std::vector<std::string> messages;
    ASSERT_TRUE(WaitFor([&] { return !(messages = TakeMessageBoxes()).empty(); }));
    EXPECT_THAT(messages, ElementsAre(HasSubstr("No files were found.")));
    EXPECT_EQ(GetInfo(best_).counts[DUPLICATE_MEMBER], 2);
    for (const auto& file : similar) EXPECT_TRUE(WaitFor([&] { return GetTags(file).size() == similar.size(); }));

    MediaPanel& grid = *page_->GetMediaPanel();
    grid.list().SelectAll();
    for (const auto& [answer, num_duplicates] : {std::pair("no", 2), {"yes", 0}}) {
        AnswerNextDialog(answer, "dissolve these 3 files' duplicate groups?");
        grid.ProcessApplicationCommand(ApplicationCommand("duplicate_media_dissolve_duplicate_group"));
        EXPECT_EQ(GetInfo(best_).counts[DUPLICATE_MEMBER], num_duplicates);
    }

    // The highest rating wins, wherever it is in the selection.
    AddRatingServices();
    MergeRatingsToo();
    AddMetadata(smaller_, "smaller", 0.8);
    AddMetadata(recompressed_, "recompressed", 0.4);
    Settle();
    WriteDuplicates(context(), DUPLICATE_BETTER, {best_, smaller_, recompressed_});
    Settle();
    EXPECT_EQ(best_->GetRatingsManager()->GetRating(stars_), 0.8);
}

TEST_F(DuplicatesPageTest, ManyPairsAreWrittenInPiecesAndCanBeStopped) {
    std::vector<MediaResultPtr> files;
    for (int i = 0; i < 210; ++i) files.push_back(FakeFile{fmt::format("{:032}", i)}.Make());
    const auto count_alternates = [&](const MediaResultPtr& file) {
        return context()
            .db()
            .Read(action::file_duplicate_info, COMBINED_FILE_SERVICE_KEY, file->GetHash())
            .counts[DUPLICATE_CONFIRMED_ALTERNATE];
    };
    JobKeyPtr job;
    const auto token = std::make_shared<int>();
    context().publisher().sub(topic::message, std::weak_ptr(token), [&](const JobKeyPtr& shown) { job = shown; });
    {
        const DatabaseHold hold(context());
        WriteDuplicates(context(), DUPLICATE_ALTERNATE, files);
        ASSERT_TRUE(WaitFor([&] { return job && job->HasVariable(popup_gauge_1); }));
        // The pieces that are still to come would bring the group back.
        DissolveAlternateGroup(main_frame(), context(), {files.back()->GetHash()});
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("still setting 210 files as alternates")));
        job->Cancel();
    }
    EXPECT_TRUE(WaitFor([&] { return job->GetIfHasVariable(popup_text_1) == "stopped after 10,000/21,945 pairs"; }));
    EXPECT_EQ(count_alternates(files.front()), 209);
    EXPECT_LT(count_alternates(files.back()), 209);

    WriteDuplicates(context(), DUPLICATE_ALTERNATE, files);
    EXPECT_TRUE(WaitFor([&] { return job->IsDeleted(); }));
    EXPECT_EQ(count_alternates(files.back()), 209);
    AnswerNextDialog("yes");
    DissolveAlternateGroup(main_frame(), context(), {files.back()->GetHash()});
    EXPECT_EQ(count_alternates(files.back()), 0);
}

TEST_F(DuplicatesPageTest, MergeOptionsAreEditedAndForgetRemovedServices) {
    const auto services = context().services().GetServices();
    AddRatingServices();
    ChooseFromNextMenu({"edit duplicate metadata merge options for 'this is better'"});
    OnNextDialog([](wxDialog& dialog) {
        Click(*Find<ListCtrlBase>(dialog, 0).GetParent(), "add");
        EXPECT_THAT(TakeMessageBoxes(), ElementsAre(HasSubstr("no more tag or rating services")));
        SelectFromNextList("stars");
        SelectFromNextList("move from worse to better");
        Click(*Find<ListCtrlBase>(dialog, 1).GetParent(), "add");
        Choose(Find<wxChoice>(dialog), "sync nothing");
        Screenshot(dialog, "duplicate_merge_options");
        Click(dialog, "apply");
    });
    Click(panel(), "edit default duplicate metadata merge options");
    const auto get_options = [&] { return context().options().GetDuplicateActionOptions(DUPLICATE_BETTER); };
    EXPECT_THAT(get_options()->rating_actions,
                ElementsAre(DuplicateActionOptions::RatingAction{stars_, CONTENT_MERGE_ACTION_MOVE}));
    EXPECT_EQ(get_options()->sync_urls_action, std::nullopt);

    client().controller().SetServices(services);
    Restart();
    EXPECT_THAT(get_options()->rating_actions, IsEmpty());
    EXPECT_EQ(get_options()->tag_actions.size(), 1u);
}

}  // namespace
}  // namespace tarvel::client
