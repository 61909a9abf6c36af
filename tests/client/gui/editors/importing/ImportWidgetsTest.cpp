#include <gmock/gmock.h>

#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/FileSeedCache.h"
#include "client/gui/editors/importing/EditFileSeedCachePanel.h"
#include "client/gui/editors/importing/FileSeedCacheButton.h"
#include "client/gui/editors/importing/GUGKeyAndNameSelector.h"
#include "client/gui/editors/importing/ImportOptionsButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/BytesControls.h"
#include "client/gui/widgets/lists/ListCtrlBase.h"
#include "tests/support/gui/ReportLists.h"
#include "tests/support/gui/WindowTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using ImportWidgets = WindowTest;

TEST_F(ImportWidgets, FileOptionsKeepWhatIsHidden) {
    auto options = std::make_shared<FileImportOptions>();
    options->do_not_check_hashes_before_importing = true;
    options->associate_source_urls = false;
    options->max_resolution = {640, 480};
    FileImportOptionsPtr reported;
    auto* button =
        new FileImportOptionsButton(NewFrame(), context(), options, true, [&](auto& value) { reported = value; });
    Show(button);
    OnNextDialog([](wxDialog& dialog) {
        Click(Find<NoneableBytesControl>(dialog), "no limit");
        Screenshot(dialog, "file_import_options");
        Click(dialog, "apply");
    });
    Click(*button);
    ASSERT_TRUE(reported);
    options->min_size = 5120;
    EXPECT_EQ(options->DumpToString(), reported->DumpToString());
}

TEST_F(ImportWidgets, TagOptionsAreEditedCopiedAndReset) {
    auto* button = new TagImportOptionsButton(NewFrame(), context(), MakeDefaultKindTagImportOptions(), true, {}, true);
    Show(button);
    OnNextDialog([](wxDialog& dialog) {
        EXPECT_FALSE(FindControl(dialog, "get tags").IsEnabled());
        Click(Find<wxCheckBox>(dialog));
        Click(dialog, "get tags");
        ChooseFromNextMenu({"set a filter for already-exist test"});
        AnswerNextDialog("apply");
        Click(Find<MenuBitmapButton>(dialog));
        Screenshot(dialog, "tag_import_options");
        Click(dialog, "apply");
    });
    Click(*button);
    const TagImportOptionsPtr edited = button->GetValue();
    const ServiceTagImportOptions& service = edited->services.at(DEFAULT_LOCAL_TAG_SERVICE_KEY);
    EXPECT_TRUE(!edited->is_default && service.get_tags && service.only_add_existing_tags);

    for (const char* item : {"copy to clipboard", "set to default"}) {
        ChooseFromNextMenu({item});
        PressKey(*button, WXK_F10, wxMOD_SHIFT);
    }
    EXPECT_TRUE(button->GetValue()->is_default);
    ChooseFromNextMenu({"paste from clipboard"});
    button->ShowMenu();
    EXPECT_EQ(edited->DumpToString(), button->GetValue()->DumpToString());

    ToClipboard(FileImportOptions().DumpToString());
    ChooseFromNextMenu({"paste from clipboard"});
    button->ShowMenu();
    EXPECT_THAT(TakeMessageBoxes(), ElementsAre("I could not understand what was in the clipboard"));
    Settle();
    EXPECT_EQ(1u, client().TakeErrors().size());
}

TEST_F(ImportWidgets, TheGallerySelectorFindsGeneratorsByName) {
    auto gug = std::make_shared<GalleryURLGenerator>("somewhere");
    context().domain_manager().SetGUGs({gug});
    auto* selector = new GUGKeyAndNameSelector(NewFrame(), context(), {GenerateKey(), "somewhere"});
    EXPECT_EQ(gug->GetGUGKeyAndName(), selector->GetValue());
    selector->SetValue({GenerateKey(), "gone"});
    EXPECT_EQ("not found: gone", selector->GetLabel());
}

TEST_F(ImportWidgets, TheQueueListAndItsButtonWorkOnOneQueue) {
    auto cache = std::make_shared<FileSeedCache>();
    for (ImportStatus status : {STATUS_ERROR, STATUS_SKIPPED, STATUS_UNKNOWN}) {
        auto seed = std::make_shared<FileSeed>(FILE_SEED_TYPE_HDD, "/pictures/" + std::to_string(status));
        seed->SetStatus(status, "first line\nsecond line");
        cache->AddFileSeeds({seed});
    }
    auto* button = new FileSeedCacheButton(NewFrame(), context(), [&] { return cache; });
    Show(button);
    Click(*button);
    wxWindow& window = *FindTopLevelWindow("file import status");
    auto& list = Find<ListCtrlBase>(window);
    EXPECT_EQ("first line", list.GetItemText(0, 6));
    CheckLayout(window);
    Screenshot(window, "file_import_status");

    ChooseFromNextMenu({"delete 2 error/skipped file import items from the queue"});
    AnswerNextDialog("yes", "all the error/skipped file import items?");
    PressKey(*button, WXK_WINDOWS_MENU);
    ASSERT_TRUE(WaitFor([&] { return list.GetCount() == 1; }));

    ToClipboard(std::string("/a\n\n http://127.0.0.1/b \n"));
    ChooseFromNextMenu({"import new sources", "from clipboard"});
    button->ShowMenu();
    ASSERT_TRUE(WaitFor([&] { return list.GetCount() == 3; }));
    EXPECT_EQ(FILE_SEED_TYPE_HDD, cache->GetFileSeeds().back()->GetType());

    // Linux has no way to show a file in its folder.
    cache->AddFileSeeds({std::make_shared<FileSeed>(FILE_SEED_TYPE_URL, "http://127.0.0.1/c")});
    ASSERT_TRUE(WaitFor([&] { return list.GetCount() == 4; }));
    for (auto [position, can_open] : {std::pair{"1", false}, {"3", true}}) {
        list.SelectNone();
        SelectListRows(window, {position});
        OnNextMenu([&](wxMenu& menu) {
            EXPECT_EQ(std::ranges::count(GetMenuLabels(menu), "open sources"), can_open) << position;
        });
        ShowListMenu(window);
    }

    OnNextDialog([](wxDialog& dialog) {
        SelectListRows(dialog, {"1"});
        ChooseFromNextMenu({"skip"});
        ShowListMenu(dialog);
        AnswerNextDialog("no", "You have uncommitted changes");
        Click(dialog, "cancel");
        Click(dialog, "apply");
    });
    const auto edited = EditInDialog<EditFileSeedCachePanel>(main_frame(), "queue", context(), cache->Duplicate());
    EXPECT_EQ(edited.value()->GetFileSeedCount(STATUS_SKIPPED), 1);

    list.SelectAll();
    AnswerNextDialog("yes", "delete all the selected entries?");
    list.ProcessDeleteAction();
    EXPECT_EQ(0u, cache->size());
}

}  // namespace
}  // namespace tarvel::client
