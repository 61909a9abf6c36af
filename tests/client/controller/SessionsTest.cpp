#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/controller/Boot.h"
#include "client/controller/sessions/CreateManagementController.h"
#include "client/controller/sessions/GUISession.h"
#include "client/controller/sessions/SessionStore.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/importers/HDDImport.h"
#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/downloader/importers/WatcherImport.h"
#include "client/media/search/FileSearchContext.h"
#include "tests/support/downloader/ImporterTest.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Sessions : public ImporterTest {
protected:
    Sessions() { RegisterClientObjects(); }
    static auto LoadPage(std::string_view text) { return CreateFromString<ManagementController>(text); }
};

TEST_F(Sessions, HaveTheirExactStoredForm) {
    const std::string sort = MediaSort().DumpToString();
    const std::string page =
        fmt::format(R"([12, 10, ["p", 6, {{"file_service": "{}"}}, {{"synchronised": true}}, {{"media_sort": {}}}]])",
                    TRASH_SERVICE_KEY.ToHex(), sort);
    const std::string text =
        fmt::format(R"([13, "s", 4, [["pages", ["group", [["page", [{}, ["02", "01"]]]]]]]])", page);
    const auto session = CreateFromString<GUISession>(text);
    EXPECT_EQ(session->GetPageTuples().at(0).pages.at(0).hashes, (std::vector{Bytes("\x02"), Bytes("\x01")}));
    EXPECT_EQ(session->DumpToString(), text);
}

TEST_F(Sessions, EveryKindOfPageComesBackTheSame) {
    options_.SetDefaultSort(std::make_shared<MediaSort>(SORT_FILES_BY_DURATION, SORT_DESC));
    for (const auto& page :
         {CreateManagementControllerDuplicateFilter(options_), CreateManagementControllerImportGallery(options_),
          CreateManagementControllerImportSimpleDownloader(options_), CreateManagementControllerImportURLs(options_),
          CreateManagementControllerImportMultipleWatcher(options_),
          CreateManagementControllerImportHDD(options_, {{"/a", "/b"}, std::make_shared<FileImportOptions>()})}) {
        const auto copy = page->Duplicate();
        EXPECT_EQ(copy->DumpToString(), page->DumpToString());
        EXPECT_EQ(*copy->GetVariable<MediaSort>("media_sort"), *options_.GetDefaultSort());
        EXPECT_EQ(copy->GetAPIInfoDict(true).size(), copy->IsImporter() ? 1u : 0u);
        EXPECT_EQ(copy->GetValueRange().second, copy->GetType() == MANAGEMENT_TYPE_IMPORT_HDD ? 2 : 0);
    }
}

TEST_F(Sessions, APageOfADeletedServiceShowsAllLocalFiles) {
    SetServicesOfStoredObjects(services_);
    EXPECT_EQ(LoadPage(R"([12, 10, ["p", 6, {"file_service": "ab"}, {}, {}]])")->GetKey("file_service"),
              COMBINED_LOCAL_FILE_SERVICE_KEY);
}

TEST_F(Sessions, AFileThatIsImportedWhileItsPageIsSavedIsOnThatPage) {
    const auto page =
        CreateManagementControllerImportHDD(options_, {{"/a", "/b", "/c"}, std::make_shared<FileImportOptions>()});
    const auto seeds = page->GetVariable<HDDImport>("hdd_import")->GetFileSeedCache()->GetFileSeeds();
    const auto finish = [&](int file) {
        seeds.at(file)->SetHash(MakeHash(file));
        seeds.at(file)->SetStatus(STATUS_SUCCESSFUL_AND_NEW);
        clock_.Advance(10);
    };
    finish(0);  // and the user has removed it from the page since
    finish(1);
    const auto sessions = std::make_shared<SessionStore>(*db_, publisher_);
    PageTuples tuples{{.management_controller = page, .hashes = {MakeHash(1)}}};
    const auto save = sessions->PrepareSave("s", std::make_shared<const PageTuples>(std::move(tuples)));
    finish(2);
    save();
    EXPECT_THAT(sessions->Load("s").at(0).hashes, ElementsAre(MakeHash(1), MakeHash(2)));
}

TEST_F(Sessions, ADamagedPageCostsOnlyItself) {
    const auto session = CreateFromString<GUISession>(R"([13, "s", 4, [["pages", ["group", [
        ["page", [[12, 10, ["first", 6, {}, {}, {}]], []]],
        ["page", [[12, 10, ["bad hex", 6, {}, {}, {}]], ["xyz"]]],
        ["page", [[12, 10, ["bad object", 6, {}, {}, {"x": [9876, 1, null]}]], []]],
        ["sheet", []],
        ["page", [[12, 10, ["last", 6, {}, {}, {}]], []]]]]]]])");
    const PageTuples& pages = session->GetPageTuples().at(0).pages;
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(pages[1].management_controller->GetPageName(), "last");
    EXPECT_EQ(shown_.Get().size(), 9u);

    pages[0].management_controller->SetVariable("broken", std::shared_ptr<MediaSort>());
    EXPECT_EQ(CountPages(session->Duplicate()->GetPageTuples()), 1u);
    EXPECT_THAT(shown_.Get().at(9), HasSubstr("Attempting to save a page to the session failed!"));
}

TEST_F(Sessions, OldSessionsAreUpdated) {
    const auto first = CreateFromString<GUISession>(R"([13, "s", 1, [["mine", [12, 2, [6, {}, {}, {}]], ["01"]]]])");
    EXPECT_EQ(first->GetPageTuples().at(0).management_controller->GetPageName(), "mine");
    EXPECT_THAT(first->GetPageTuples().at(0).hashes, ElementsAre(Bytes("\x01")));

    const auto third =
        CreateFromString<GUISession>(R"([13, "s", 3, [["pages", ["[USER]", [["pages", ["[USER]inner", []]]]]]]])");
    EXPECT_EQ(third->GetPageTuples().at(0).name, "[USER]");
    EXPECT_EQ(third->GetPageTuples().at(0).pages.at(0).name, "inner");
}

TEST_F(Sessions, OldPagesAreUpdated) {
    const auto import = LoadPage(R"([12, 1, [3, {}, {
        "advanced_import_options": {"exclude_deleted": false, "min_size": 5, "min_resolution": null, "automatic_archive": true},
        "paths_info": [["path", "/a"], ["zip", ["/b", "c"]]], "paths_to_tags": {"/a": [["ab", ["blue"]]]},
        "delete_after_success": true}, {}]])");
    EXPECT_EQ(import->GetValueRange().second, 1);
    EXPECT_EQ(import->GetVariable<HDDImport>("hdd_import")->GetFileImportOptions()->min_size, 5);
    EXPECT_THAT(import->DumpToString(), HasSubstr("blue"));
    EXPECT_FALSE(import->HasVariable("paths_info"));

    const auto watcher = LoadPage(fmt::format(R"([12, 4, ["[USER]w", 4, {{}}, {{}}, {{"thread_watcher_import": {}}}]])",
                                              std::make_shared<WatcherImport>()->DumpToString()));
    EXPECT_EQ(watcher->GetType(), MANAGEMENT_TYPE_IMPORT_MULTIPLE_WATCHER);
    EXPECT_EQ(watcher->GetPageName(), "w");
    EXPECT_EQ(watcher->GetVariable<MultipleWatcherImport>("multiple_watcher_import")->GetWatchers().size(), 1u);

    const auto duplicates = LoadPage(R"([12, 8, ["d", 8, {"duplicate_filter_file_domain": "ab"},
        {"media_collect": [["namespace", "creator"], ["rating", "6162"]]}, {}]])");
    EXPECT_TRUE(duplicates->GetVariable<FileSearchContext>("file_search_context")->IsJustSystemEverything());
    EXPECT_THROW(duplicates->GetKey("duplicate_filter_file_domain"), DataMissing);
    EXPECT_THAT(duplicates->GetVariable<MediaCollect>("media_collect")->namespaces, ElementsAre("creator"));
    EXPECT_THAT(duplicates->GetVariable<MediaCollect>("media_collect")->rating_service_keys, ElementsAre(Bytes("ab")));

    const auto unreadable =
        LoadPage(R"([12, 9, ["q", 6, {}, {"media_collect": [["namespace", "a"], ["rating", "x"]]}, {}]])");
    EXPECT_FALSE(unreadable->GetVariable<MediaCollect>("media_collect")->DoesACollect());
}

}  // namespace
}  // namespace tarvel::client
