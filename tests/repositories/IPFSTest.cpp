#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/controller/Controller.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/services/Downloader.h"
#include "client/downloader/services/IPFSDaemon.h"
#include "client/downloader/services/PendingUploads.h"
#include "client/downloader/services/QuickDownloadManager.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/system/Paths.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/WaitFor.h"
#include "tests/support/controller/HeadlessClient.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::ThrowsMessage;

// A real client and a stand-in daemon. The parameter says whether the daemon is a newer one, which refuses GET and
// lacks the commands "object/links" and "object/new". Both refuse what looks like a browser.
class IPFSTest : public testing::TestWithParam<bool> {
protected:
    void Run(const std::function<void()>& code) {
        web_.Handle("/api/v0/*",
                    [](const test::WebRequest&) { return test::WebAnswer::Status(GetParam() ? 405 : 404); });
        test::RunHeadlessClient(folder_.path(), [&](Controller& controller) {
            controller_ = &controller;
            SetService({});
            code();
        });
    }
    void SetService(SerialisableDictionary settings) {
        settings.Set("credentials", std::make_shared<repository::Credentials>("127.0.0.1", web_.GetPort()));
        auto services = controller_->services_manager().GetServices();
        std::erase_if(services, [](const ServicePtr& service) { return service->GetServiceType() == IPFS; });
        services.push_back(GenerateService(KEY, IPFS, "ipfs", settings));
        controller_->SetServices(services);
    }
    void Answer(const std::string& command, std::string body, int status = 200) {
        web_.Handle("/api/v0/" + command, [=, is_newer = GetParam()](const test::WebRequest& request) {
            if (is_newer && request.method != "POST") return test::WebAnswer::Status(405);
            if (request.GetHeader("User-Agent")->starts_with("Mozilla")) return test::WebAnswer::Status(403);
            if (is_newer && (command.starts_with("object/links") || command.starts_with("object/new"))) {
                return test::WebAnswer{.status = 500, .body = R"({"Message": "removed, use 'ipfs dag get' instead"})"};
            }
            return test::WebAnswer{.status = status, .content_type = "application/json", .body = body};
        });
    }
    void AnswerLinks(const std::string& multihash, const std::string& links) {
        Answer("object/links?arg=" + multihash, fmt::format(R"({{"Links": {}}})", links));
        Answer("ls?arg=" + multihash, fmt::format(R"({{"Objects": [{{"Links": {}}}]}})", links));
    }
    IPFSDaemon daemon() { return {GetImportContext(), controller_->services_manager().GetService(KEY)}; }
    TarvelDB& db() { return controller_->db(); }
    void Commit(ContentUpdateAction action, const Hash& hash) {
        WriteContentUpdatesSynchronous(db(), {{KEY, {{CONTENT_TYPE_FILES, action, Hashes{hash}, "ipfs"}}}});
        THREADUploadPending(GetImportContext(), KEY);
    }

    static inline const ServiceKey KEY{"the daemon"};
    test::TemporaryFolder folder_;
    test::WebServer web_;
    Controller* controller_ = nullptr;
};
INSTANTIATE_TEST_SUITE_P(, IPFSTest, testing::Bool());

TEST_P(IPFSTest, PinsFilesAndDirectoriesAndUnpinsThem) {
    Run([&] {
        const Hash first = test::ImportTestPicture(1), second = test::ImportTestPicture(2);
        Answer("add", R"({"Hash": "QmFile"})");
        Commit(CONTENT_UPDATE_PEND, first);
        EXPECT_THAT(db().Read(action::service_filenames, KEY, {first}), ElementsAre("QmFile"));
        EXPECT_THAT(web_.GetRequests("/api/v0/add").at(0).body, HasSubstr(test::MakeTestPicture(1)));

        Answer("object/new?arg=unixfs-dir", R"({"Hash": "QmEmpty"})");
        Answer("object/patch/add-link", R"({"Hash": "QmFolder"})");
        Answer("pin/add?arg=QmFolder", "{}");
        EXPECT_EQ(daemon().PinDirectory({first, second}, "a note"), "QmFolder");
        EXPECT_EQ(web_.CountRequests("/api/v0/add"), 2) << "the first file was pinned already";
        const auto first_link = web_.GetRequests("/api/v0/object/patch/add-link*").at(0);
        EXPECT_EQ(first_link.GetArgument("arg"),
                  GetParam() ? "QmUNLLsPACCz1vLxQVkXqqLX5R1X345qqfHbsf67hvA3Nn" : "QmEmpty");
        EXPECT_EQ(db().Read(action::service_directories, KEY).at(0).num_files, 2);

        Answer("pin/ls?arg=QmFolder&type=recursive", R"({"Message": "path 'QmFolder' is not pinned"})", 500);
        daemon().UnpinDirectory("QmFolder");
        EXPECT_THAT(db().Read(action::service_directories, KEY), IsEmpty());

        Answer("pin/ls?arg=QmFile&type=recursive", R"({"Keys": {"another spelling of QmFile": {}}})");
        Answer("pin/rm?arg=QmFile", "{}");
        Commit(CONTENT_UPDATE_PETITION, first);
        EXPECT_EQ(web_.CountRequests("/api/v0/pin/rm?arg=QmFile"), 1);
        EXPECT_EQ(db().Read(action::service_info, KEY)[SERVICE_INFO_NUM_FILES], 1);
        daemon().PinDirectory({first, second}, "again");
        EXPECT_EQ(web_.CountRequests("/api/v0/add"), 3) << "the daemon may have lost the first file since";

        Answer("config", "failed to get config value: Experimental.FilestoreEnabled key has no attributes", 500);
        EXPECT_FALSE(daemon().GetNoCopyEnabled());
        SerialisableDictionary settings;
        settings.Set("use_nocopy", true);
        SetService(settings);
        const Mime mime = db().Read(action::media_results, {first}, false).at(0)->GetMime();
        EXPECT_THAT([&] { daemon().PinFile(first, mime); },
                    ThrowsMessage<DataMissing>(HasSubstr("Could not figure out")));
        const auto location = *controller_->client_files_manager().GetCurrentFileLocations().begin();
        settings.Set("nocopy_abs_path_translations",
                     std::map<std::string, std::string>{{ConvertAbsPathToPortablePath(location), "/ipfs/files"}});
        SetService(settings);
        daemon().PinFile(first, mime);
        EXPECT_THAT(web_.GetRequests("/api/v0/add?nocopy=true").at(0).body,
                    HasSubstr("Abspath: /ipfs/files/f" + first.ToHex().substr(0, 2) + "/" + first.ToHex()));
    });
}

TEST_P(IPFSTest, AQuickDownloadBringsBackAPinnedFileThatWasDeleted) {
    Run([&] {
        const Hash hash = test::ImportTestPicture(1);
        Answer("add", R"({"Hash": "QmFile"})");
        Commit(CONTENT_UPDATE_PEND, hash);
        for (const ServiceKey& domain : {LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY}) {
            WriteContentUpdatesSynchronous(db(),
                                           {{domain, {{CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{hash}}}}});
        }
        auto is_local = [&] {
            return db().Read(action::media_results, {hash}, false).at(0)->GetLocationsManager()->IsLocal();
        };
        ASSERT_TRUE(test::WaitFor([&] { return !is_local(); }));

        Answer("cat?arg=QmFile", test::MakeTestPicture(1));
        controller_->quick_download_manager().DownloadFiles({hash});
        EXPECT_TRUE(test::WaitFor(is_local));
    });
}

TEST_P(IPFSTest, ImportsTheChosenFilesOfADirectory) {
    Run([&] {
        // The second link tries to turn its lookup into another command. Newer daemons give directories no size.
        AnswerLinks("QmFolder", R"([{"Name": "a.png", "Size": 10, "Hash": "QmA"},
                                    {"Name": "b.png", "Size": 5, "Hash": "x&arg=y"},
                                    {"Name": "inner", "Size": 0, "Hash": "QmInner"}])");
        AnswerLinks("QmInner", R"([{"Name": "c.png", "Size": 7, "Hash": "QmA"}])");
        AnswerLinks("QmA", R"([{"Name": "", "Size": 10, "Hash": "QmPiece"}])");
        AnswerLinks("x%26arg%3Dy", "null");
        Answer("cat?arg=QmA", test::MakeTestPicture(3));
        daemon().ImportFile("QmFolder", true, [](const URLTree& tree) {
            EXPECT_EQ(tree.size, 22);
            EXPECT_EQ(tree.children.at(2).size, 7);
            return std::vector{tree.children.at(0).url.value()};
        });
        const Hash hash = GetSHA256(Bytes(test::MakeTestPicture(3)));
        EXPECT_TRUE(db().Read(action::media_results, {hash}, false).at(0)->GetLocationsManager()->IsLocal());
        auto service = controller_->services_manager().GetService(KEY);
        EXPECT_NE(dynamic_cast<ServiceRemote&>(*service).GetBandwidthCurrentMonthSummary(), "");
        controller_->downloader().bandwidth_manager().SetRules(NetworkContext(NETWORK_CONTEXT_TARVEL, KEY),
                                                               BandwidthRules({{BANDWIDTH_TYPE_DATA, 86400, 1}}));
        EXPECT_EQ(service->GetStatusString(), "service is functional");
        EXPECT_THROW(daemon().ImportFile("..", true), NetworkException);
    });
}

}  // namespace
}  // namespace tarvel::client
