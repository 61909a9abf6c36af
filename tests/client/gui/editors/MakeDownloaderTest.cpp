#include <fmt/format.h>

#include "client/core/jobs/PageKeys.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/importers/MultipleGalleryImport.h"
#include "client/gui/editors/parsers/EditContentParsersPanel.h"
#include "client/gui/editors/sites/DownloaderImport.h"
#include "client/gui/editors/sites/ReviewDownloaderImport.h"
#include "tests/client/gui/editors/EditorSteps.h"
#include "tests/support/downloader/TestSiteDefinitions.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class MakeDownloaderTest : public PagesTest {
protected:
    ~MakeDownloaderTest() override { client_.reset(); }  // before its second folder is deleted

    void Manage(const std::string& item, Steps steps) {
        ApplyNextDialog([=](wxDialog& dialog) {
            steps(dialog);
            Screenshot(dialog, item);
        });
        ChooseFromMenuBar(MenuName::NETWORK, {"downloader definitions", item});
    }

    static void MatchNextDialog(const std::string& fixed_text) {
        ApplyNextDialog([=](wxDialog& dialog) {
            if (fixed_text.empty()) return;
            Pick(dialog, "match type: ", "fixed characters");
            Type(dialog, "match text: ", fixed_text);
        });
        EnterInNextDialog("'default' value", "");
    }

    // An empty path component matches anything.
    void AddURLClass(wxDialog& list, const std::string& type, const std::vector<std::string>& path,
                     const std::vector<std::string>& parameters, const std::string& example_url) {
        InDialogOf(list, "add", [&](wxDialog& editor) {
            Pick(editor, "url type: ", type);
            Pick(editor, "preferred scheme: ", "http");
            Type(editor, "name: ", fmt::format("site {}", type));
            Type(editor, "network location: ", site_.GetDomain());
            Type(editor, "example url: ", example_url);
            EXPECT_THAT(GetTexts(editor), HasSubstr("Example does not match - "));
            EXPECT_EQ(Field(editor, "normalised url: ").GetText(), "");

            wxWindow& path_box = Box(editor, "path components");
            SelectLine(path_box, 0);
            SelectLine(path_box, 1);
            AnswerNextDialog("yes");
            Click(path_box, "X");
            for (const std::string& component : path) {
                MatchNextDialog(component);
                Click(path_box, "add");
            }

            wxWindow& parameters_box = Box(editor, "parameters");
            Find<ListCtrlBase>(parameters_box).SelectAll();
            Find<ListCtrlBase>(parameters_box).DeleteSelected();
            for (const std::string& key : parameters) {
                EnterInNextDialog("edit the key", key);
                MatchNextDialog("");
                Click(parameters_box, "add");
            }
            EXPECT_TRUE(WaitFor([&] { return Field(editor, "normalised url: ").GetText().starts_with("http://"); }));
        });
    }

    // A parser that pursues the links of one class.
    void AddParser(wxDialog& list, const std::string& link_class, const std::string& example_url,
                   const std::string& expected_link) {
        InDialogOf(list, "add", [&](wxDialog& editor) {
            Type(editor, "name or description (optional): ", fmt::format("site {} links", link_class));
            EnterInNextDialog("Enter example URL.", example_url);
            Click(Box(editor, "example urls"), "add");

            Type(editor, "url: ", example_url);
            Click(editor, "fetch test data from url");
            ASSERT_TRUE(WaitFor([&] { return FindControl(editor, "test parse").IsEnabled(); }));

            TurnTo(editor, "content parsers");
            InDialogOf(Find<EditContentParsersPanel>(editor), "add", [&](wxDialog& content) {
                Pick(content, "content type: ", "urls");
                InDialogOf(content, "edit formula", [&](wxDialog& formula) {
                    SelectLine(formula, 0);
                    InDialogOf(formula, "edit", [&](wxDialog& rule) {
                        EnterInNextDialog("enter the key", "class");
                        EnterInNextDialog("enter the value", link_class);
                        Click(rule, "add");
                    });
                    EXPECT_THAT(TestParse(formula), HasSubstr(expected_link));  // the page has come down two editors
                });
            });
            EXPECT_THAT(TestParse(editor), HasSubstr(site_.GetURL(expected_link)));
            Screenshot(editor, "page parser at work");
        });
    }

    void Export(const std::filesystem::path& png) {
        OnNextDialog([&](wxDialog& exporter) {
            InDialogOf(exporter, "add gug", [](wxDialog& choice) {
                auto& gugs = Find<wxCheckListBox>(choice);
                gugs.Check(gugs.FindString("site search"));
                OnNextDialog([](wxDialog& question) {
                    EXPECT_THAT(GetTexts(question), HasSubstr("\"AUTHORIZATION\" for"));
                    EXPECT_TRUE(WaitFor([&] { return FindControl(question, "leave it out").HasFocus(); }));
                    Screenshot(question, "share credentials");
                    Click(question, "leave it out");
                });
            });
            EXPECT_THAT(TakeMessageBoxes(), ElementsAre(AllOf(HasSubstr("X-Site"), Not(HasSubstr("secret")))));
            Screenshot(exporter, "export downloaders");

            AnswerNextDialog("yes", "The end-user will see");
            OnNextDialog([&](wxDialog& dialog) {
                EXPECT_EQ(Field(dialog, "title: ").GetText(), "easy-import downloader png - 1 downloaders");
                Find<wxTextCtrl>(dialog).SetValue(png.string());
                Click(dialog, "export");
                Click(dialog, "close");
            });
            Click(exporter, "export to png");
            Click(exporter, "close");
        });
        ChooseFromMenuBar(MenuName::NETWORK, {"downloader definitions", "export downloaders"});
    }

    TestSite site_;
    TemporaryFolder second_library_;
};

TEST_F(MakeDownloaderTest, WorksInAnotherClient) {
    site_.AddPosts(2, {.tags = {"cat"}});
    site_.AddPost({.tags = {"dog"}});

    Manage("manage url classes", [&](wxDialog& list) {
        AddURLClass(list, "gallery url", {"gallery"}, {"tags", "page"}, site_.GetGalleryURL("cat"));
        AddURLClass(list, "post url", {"post", ""}, {}, site_.GetPostURL(1));
        Find<wxTextCtrl>(list).SetValue(site_.GetPostURL(77));
        EXPECT_THAT(GetTexts(list), HasSubstr("Matches \"site post url\""));
    });
    Manage("manage parsers", [&](wxDialog& list) {
        AddParser(list, "post", site_.GetGalleryURL("cat"), "/post/2");
        AddParser(list, "file", site_.GetPostURL(1), "/file/1/0.png");
    });
    Manage("manage gallery url generators", [&](wxDialog& list) {
        InDialogOf(list, "add", [&](wxDialog& editor) {
            Type(editor, "name: ", "site search");
            Type(editor, "url template: ", site_.GetURL("/gallery?page=1&tags=%tags%"));
            EXPECT_EQ(Field(editor, "matches as a: ").GetText(), "Matched site gallery url url class.");
        });
    });
    Manage("manage url class links", [](wxDialog&) {});

    const NetworkContext site_context(NETWORK_CONTEXT_DOMAIN, site_.GetDomain());
    context().domain_manager().SetNetworkContextsToCustomHeaderDicts(
        {{site_context,
          {{"X-Site", {"1", VALID_APPROVED, "needed"}}, {"AUTHORIZATION", {"secret", VALID_APPROVED, "mine"}}}}});
    const std::filesystem::path png = folder_.path() / "downloader.png";
    Export(png);

    client_.reset();
    client_.emplace(second_library_.path());
    ChooseFromMenuBar(MenuName::NETWORK, {"downloaders", "import downloaders"});
    auto& importer = Find<ReviewDownloaderImport>(*FindTopLevelWindow("import downloaders"));
    CheckLayout(*GetTLP(&importer));
    Screenshot(*GetTLP(&importer), "import downloaders");

    AnswerNextDialog("yes", "about to add and link");
    importer.ImportPaths({png, png});
    const std::string success = "Successfully added 1 new downloaders and 5 auxiliary objects.";
    EXPECT_TRUE(WaitFor([&] { return testing::Value(TakeMessageBoxes(), testing::Contains(success)); }));
    importer.ImportPaths({png});
    EXPECT_THAT(WaitForMessageBox(), HasSubstr("All 6 downloader objects in that package appeared to already be"));

    RemoveWaits(context().options(), context().bandwidth_manager());
    auto download = std::make_shared<MultipleGalleryImport>(GUGKeyAndName{GenerateKey(), "site search"});
    const Bytes page_key = context().page_keys().AcquirePageKey();
    download->Start(page_key);
    download->PendQueries({"cat"});
    const FileSeedCache& seeds = *download->GetGalleryImports().at(0)->GetFileSeedCache();
    EXPECT_TRUE(WaitFor([&] { return seeds.GetFileSeedCount(STATUS_SUCCESSFUL_AND_NEW) == 2; }, 120));
    EXPECT_THAT(seeds.GetHashes(), testing::UnorderedElementsAre(TestSite::GetFileHash(1), TestSite::GetFileHash(2)));
    context().page_keys().ReleasePageKey(page_key);

    const WebRequest request = site_.GetRequests().back();
    EXPECT_EQ(request.GetHeader("X-Site"), "1");
    EXPECT_EQ(request.GetHeader("Authorization"), std::nullopt);
}

}  // namespace
}  // namespace tarvel::client
