#include <future>

#include "client/controller/Controller.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/gui/shell/URLRouter.h"
#include "client/http/api/APIManager.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/results/MediaResult.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/support/FreePort.h"
#include "tests/support/downloader/TestSiteDefinitions.h"
#include "tests/support/gui/PagesTest.h"

namespace tarvel::client {
namespace {

using namespace test;
using testing::HasSubstr;

class ClientAPIPagesTest : public PagesTest {
protected:
    struct Reply {
        int status;
        std::string body;
    };

    ClientAPIPagesTest() {
        auto services = context().services().GetServices();
        for (ServicePtr& service : services) {
            if (service->GetServiceType() != CLIENT_API_SERVICE) continue;
            SerialisableDictionary settings = GenerateDefaultServiceDictionary(CLIENT_API_SERVICE);
            settings.Set("port", port_);
            service = GenerateService(service->GetServiceKey(), CLIENT_API_SERVICE, service->GetName(), settings);
        }
        client().controller().SetServices(services);
        EXPECT_TRUE(WaitFor([&] { return Call("api_version").status == 200; }));
    }

    void UseKeyFor(std::set<ClientAPIPermission> permissions) {
        key_ = GenerateKey();
        context().api_manager().AddAccess(std::make_shared<APIPermissions>("test", key_, permissions, TagFilter()));
    }

    // GET, or POST if there is a body.
    Reply Call(const std::string& path, const JsonValue& body = nullptr) {
        std::vector<std::string> words{
            "curl", "-s", "--noproxy", "*", "-w", "%{http_code}", fmt::format("http://127.0.0.1:{}/{}", port_, path)};
        if (!key_.empty()) words.insert(words.end(), {"-H", "Tarvel-Client-API-Access-Key: " + key_.ToHex()});
        if (!body.is_null()) words.insert(words.end(), {"-H", "Content-Type: application/json", "-d", DumpJson(body)});
        auto result = std::async(std::launch::async, [&] { return RunProcess(words).output; });
        EXPECT_TRUE(WaitFor([&] { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }));
        const std::string output = result.get();
        return {std::stoi(output.substr(output.size() - 3)), output.substr(0, output.size() - 3)};
    }

    const int port_ = FindFreePort();
    Bytes key_;
};

TEST_F(ClientAPIPagesTest, ListsDescribesAndFocusesPages) {
    const Hash hash = client().ImportPicture(1);
    const std::string first = frame().GetCurrentPage()->GetPageKey().ToHex();
    const std::string second = NewPage("second", {hash})->GetPageKey().ToHex();
    UseKeyFor({CLIENT_API_PERMISSION_ADD_URLS});
    EXPECT_EQ(Call("manage_pages/get_pages").status, 403);

    UseKeyFor({CLIENT_API_PERMISSION_MANAGE_PAGES});
    EXPECT_EQ(Call("manage_pages/focus_page", JsonMap{{"page_key", first}}).status, 200);
    EXPECT_EQ(
        Call("manage_pages/get_pages").body,
        fmt::format(R"({{"pages": {{"name": "top page notebook", "page_key": "{}", "page_type": 10, "selected": true, )"
                    R"("pages": [{{"name": "files", "page_key": "{}", "page_type": 6, "focused": true}}, )"
                    R"({{"name": "second", "page_key": "{}", "page_type": 6, "focused": false}}]}}}})",
                    notebook().GetPageKey().ToHex(), first, second));
    EXPECT_EQ(Call("manage_pages/get_page_info?simple=false&page_key=" + second).body,
              fmt::format(R"({{"page_info": {{"name": "second", "page_key": "{}", "page_type": 6, "management": {{}}, )"
                          R"("media": {{"num_files": 1, "hashes": ["{}"]}}}}}})",
                          second, hash.ToHex()));
    EXPECT_EQ(Call("manage_pages/get_page_info?page_key=" + notebook().GetPageKey().ToHex()).body,
              R"({"page_info": {}})");
    EXPECT_EQ(Call("manage_pages/get_page_info?page_key=ab").status, 404);
    EXPECT_EQ(Call("manage_pages/focus_page", JsonMap{{"page_key", "ab"}}).status, 404);
}

TEST_F(ClientAPIPagesTest, DownloadsPostsAndThreadsWithTheirTags) {
    TestSite site;
    AddTestSiteDefinitions(context().domain_manager(), site);
    const int thread = site.AddThread("sunsets");
    const int post = site.AddPost({}), thread_post = site.AddPost({.thread = thread});
    UseKeyFor({CLIENT_API_PERMISSION_ADD_URLS, CLIENT_API_PERMISSION_ADD_TAGS});

    for (const auto& [url, number] :
         {std::pair(site.GetPostURL(post), post), {site.GetThreadURL(thread), thread_post}}) {
        const auto body = fmt::format(R"({{"url": "{}", "service_names_to_tags": {{"my tags": ["sent"]}}}})", url);
        ASSERT_EQ(Call("add_urls/add_url", ParseJson(body)).status, 200);
        const std::vector hashes{TestSite::GetFileHash(number)};
        ASSERT_TRUE(WaitFor([&] { return notebook().GetMediaPages().back()->GetHashes() == hashes; }, 90));
        Settle();
        EXPECT_THAT(context().db().Read(action::media_results, hashes, true).at(0)->GetTagsManager()->GetCurrent(),
                    testing::ElementsAre("sent"));
    }
    EXPECT_EQ(notebook().GetMediaPages().size(), 3);
}

TEST_F(ClientAPIPagesTest, RefusesURLsThatItCannotDownload) {
    auto url_class = std::make_shared<URLClass>("lonely post");
    url_class->netloc = "lonely.localhost";
    url_class->path_components.clear();
    url_class->parameters = {};
    url_class->example_url = "https://lonely.localhost/";
    context().domain_manager().SetURLClasses({url_class});
    UseKeyFor({CLIENT_API_PERMISSION_ADD_URLS});

    const Reply unparsable = Call("add_urls/add_url", JsonMap{{"url", url_class->example_url}});
    EXPECT_EQ(unparsable.status, 400);
    EXPECT_THAT(unparsable.body, HasSubstr("does not yet have a parsing script"));
    EXPECT_EQ(Call("add_urls/add_url", JsonMap{{"url", ""}}).status, 400);
    const Reply with_tags =
        Call("add_urls/add_url", ParseJson(R"({"url": "https://a.localhost/", "service_names_to_tags": {}})"));
    EXPECT_EQ(with_tags.status, 403);
    EXPECT_THAT(with_tags.body, HasSubstr("add tags to files"));

    frame().url_router().ImportURLFromDragAndDrop(url_class->example_url);
    Settle();
    EXPECT_THAT(client().TakeErrors(), testing::ElementsAre(HasSubstr("\"lonely post\"")));
    EXPECT_EQ(DescribeTabs(), "files*");
}

}  // namespace
}  // namespace tarvel::client
