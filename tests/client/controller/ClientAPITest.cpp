#include <csignal>
#include <fstream>

#include <gmock/gmock.h>

#include "client/controller/Boot.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/db/DB.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/http/api/APIManager.h"
#include "client/media/results/MediaResult.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/database/Sqlite.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "tests/support/FreePort.h"
#include "tests/support/controller/ClientAPI.h"

namespace tarvel::client {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// ---- the program and its callers

ClientAPI::ClientAPI() {
    TG::db_synchronous_override = 0;  // nobody pulls the plug here
    RegisterClientObjects();
    constexpr auto RECURSIVE = std::filesystem::copy_options::recursive;
    if (library_) {
        std::filesystem::copy(library_->path(), folder_.path(), RECURSIVE);
        return;
    }
    MakeLibrary();
    library_.emplace();
    std::filesystem::copy(folder_.path(), library_->path(), RECURSIVE);
}

void ClientAPI::MakeLibrary() {
    port_ = test::FindFreePort();
    booru_port_ = test::FindFreePort();
    APIManager manager;
    auto add_key = [&](const char* name, std::set<ClientAPIPermission> permissions, TagFilter filter = {}) {
        auto entry = std::make_shared<APIPermissions>(name, GenerateKey(), permissions, filter);
        keys_[name] = entry->GetAccessKey().ToHex();
        manager.AddAccess(entry);
    };
    add_key("all", {CLIENT_API_PERMISSION_ADD_URLS, CLIENT_API_PERMISSION_ADD_FILES, CLIENT_API_PERMISSION_ADD_TAGS,
                    CLIENT_API_PERMISSION_SEARCH_FILES});
    add_key("nothing", {});
    add_key("cookies", {CLIENT_API_PERMISSION_MANAGE_COOKIES});
    add_key("only cats", {CLIENT_API_PERMISSION_SEARCH_FILES},
            TagFilter({{"", FILTER_BLACKLIST}, {":", FILTER_BLACKLIST}, {"cat", FILTER_WHITELIST}}));

    Start("client is running");  // makes the library
    Stop();
    WithLibrary([&](TarvelDB& db) {
        auto all = db.Read(action::services, {});
        for (auto& service : all) {
            ServiceType type = service->GetServiceType();
            if (type != CLIENT_API_SERVICE && type != LOCAL_BOORU) continue;
            SerialisableDictionary settings = GenerateDefaultServiceDictionary(type);
            settings.Set("port", type == LOCAL_BOORU ? booru_port_ : port_);
            service = GenerateService(service->GetServiceKey(), type, service->GetName(), settings);
        }
        all.push_back(GenerateService(ServiceKey("repository"), TAG_REPOSITORY, "shared tags"));
        db.WriteSynchronous(action::update_services, all);
        db.WriteSynchronous(action::write_serialisable, StoredObject::From(manager));
    });
}

void ClientAPI::WithLibrary(const std::function<void(TarvelDB&)>& code) {
    Publisher publisher;
    WorkerPools workers;
    RunningClient client;
    {
        DB db(publisher, workers, folder_.path(), &client);
        db.Start();
        code(db);
    }
    workers.Shutdown();
    workers.Join();
}

void ClientAPI::Start(const char* sign) {
    program_.emplace(folder_.path());
    if (!program_->AwaitOutput(sign)) throw std::runtime_error(program_->GetOutput());
}

void ClientAPI::Stop() {
    program_->Signal(SIGTERM);
    EXPECT_EQ(program_->AwaitEnd(), 0) << program_->GetOutput();
}

std::string ClientAPI::GetURL(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(port_) + path;
}

HttpReply ClientAPI::Curl(std::vector<std::string> words) {
    words.insert(words.begin(), {"curl", "-s", "-S", "-i", "-H", "Expect:"});
    auto result = RunProcess(words);
    HttpReply reply;
    size_t end = result.output.find("\r\n\r\n");
    if (end == std::string::npos) {
        ADD_FAILURE() << result.errors;
        return reply;
    }
    reply.headers = result.output.substr(0, end + 2);
    reply.body = result.output.substr(end + 4);
    reply.status = std::stoi(reply.headers.substr(reply.headers.find(' ')));
    if (reply.headers.find("application/json") != std::string::npos) reply.json = ParseJson(reply.body);
    return reply;
}

HttpReply ClientAPI::Get(const std::string& key_name, const std::string& path, const JsonValue& arguments) {
    std::string url = GetURL(path);
    char separator = '?';
    for (const auto& [name, value] : arguments.get_object()) {
        url += std::exchange(separator, '&') + std::string(name) + "=" +
               PercentEncode(value.is_string() ? FromJson<std::string>(value) : DumpJson(value));
    }
    return Curl({"-H", "Tarvel-Client-API-Access-Key: " + keys_[key_name], url});
}

HttpReply ClientAPI::Post(const std::string& key_name, const std::string& path, const JsonValue& body) {
    return Curl({"-H", "Tarvel-Client-API-Access-Key: " + keys_[key_name], "-H",
                 "Content-Type: Application/JSON; charset=utf-8", "-d", DumpJson(body), GetURL(path)});
}

HttpReply ClientAPI::Upload(const std::string& key_name, const std::string& path, const std::filesystem::path& file) {
    return Curl({"-H", "Tarvel-Client-API-Access-Key: " + keys_[key_name], "-H",
                 "Content-Type: application/octet-stream", "--data-binary", "@" + file.string(), GetURL(path)});
}

// ---- a day

namespace {

std::string ReadFile(const std::filesystem::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// A picture, an animation, a video with sound, a song and a text.
void MakeMixedFiles(const std::filesystem::path& folder) {
    auto make = [&](const char* name, const std::vector<std::string>& words) {
        std::vector<std::string> command{"ffmpeg", "-v", "error"};
        command.insert(command.end(), words.begin(), words.end());
        command.push_back(folder / name);
        auto result = RunProcess(command);
        ASSERT_EQ(result.exit_code, 0) << result.errors;
    };
    const std::string picture = "testsrc=size=320x200:rate=5", sound = "sine=frequency=440";
    make("a picture.png", {"-f", "lavfi", "-i", picture, "-frames:v", "1"});
    make("b animation.gif", {"-f", "lavfi", "-i", picture, "-t", "1"});
    make("c video.mp4", {"-f", "lavfi", "-i", picture, "-f", "lavfi", "-i", sound, "-t", "2"});
    make("d song.mp3", {"-f", "lavfi", "-i", sound, "-t", "1"});
    std::ofstream(folder / "e notes.txt") << "no type of file that the client takes";
}

template <class T>
T ReadReply(const HttpReply& reply, const char* name) {
    return FromJson<T>(At(reply.json, name));
}

}  // namespace

TEST_F(ClientAPI, ServesAWholeDay) {
    MakeMixedFiles(files_.path());
    Start();
    EXPECT_EQ(Get("", "/api_version").body, "{\"version\": 11}");
    EXPECT_EQ(
        Get("all", "/verify_access_key").body,
        "{\"basic_permissions\": [0, 1, 2, 3], \"human_description\": \"API Permissions (all): add tags to files, "
        "add urls for processing, import files, search for files: Can search: all tags\"}");

    // Add a folder of files, one of them by its path.
    std::map<std::string, std::string> hashes;
    for (const auto& entry : std::filesystem::directory_iterator(files_.path())) {
        std::string name = entry.path().filename();
        HttpReply reply = name == "d song.mp3" ? Post("all", "/add_files/add_file", {{"path", entry.path().string()}})
                                               : Upload("all", "/add_files/add_file", entry.path());
        ASSERT_EQ(reply.status, 200) << reply.body;
        hashes[name] = ReadReply<std::string>(reply, "hash");
        EXPECT_EQ(hashes[name], GetSHA256(Bytes(ReadFile(entry.path()))).ToHex());
        EXPECT_EQ(ReadReply<int>(reply, "status"), name == "e notes.txt" ? STATUS_ERROR : STATUS_SUCCESSFUL_AND_NEW)
            << reply.body;
    }
    HttpReply again = Upload("all", "/add_files/add_file", files_ / "a picture.png");
    EXPECT_EQ(ReadReply<int>(again, "status"), STATUS_SUCCESSFUL_BUT_REDUNDANT);

    // Tag them.
    EXPECT_EQ(Get("all", "/add_tags/get_tag_services").body,
              "{\"local_tags\": [\"my tags\"], \"tag_repositories\": [\"shared tags\"]}");
    EXPECT_EQ(
        Get("all", "/add_tags/clean_tags", {{"tags", JsonList{" Page:10", "page:9", "", "bikini ", "page:9"}}}).body,
        "{\"tags\": [\"bikini\", \"page:9\", \"page:10\"]}");
    JsonList moving{hashes["b animation.gif"], hashes["c video.mp4"]};
    EXPECT_EQ(Post("all", "/add_tags/add_tags",
                   {{"hashes", moving},
                    {"hash", hashes["a picture.png"]},
                    {"service_names_to_tags", {{"my tags", {"Cat", "creator:Åse"}}, {"shared tags", {"cat"}}}}})
                  .status,
              200);
    EXPECT_EQ(Post("all", "/add_tags/add_tags",
                   {{"hashes", moving},
                    {"service_names_to_actions_to_tags",
                     {{"my tags", {{"1", {"cat"}}, {"0", {"moves"}}, {"2", {"nonsense"}}}}}}})
                  .status,
              200);

    // Search, and look through what is found, the newest first.
    auto find = [&](const char* key_name, const JsonList& tags) {
        HttpReply reply = Get(key_name, "/get_files/search_files", {{"tags", tags}});
        EXPECT_EQ(reply.status, 200) << reply.body;
        return ReadReply<std::vector<int64_t>>(reply, "file_ids");
    };
    std::vector<int64_t> everything = find("all", {});
    ASSERT_EQ(everything.size(), 4u);
    EXPECT_EQ(find("all", {"creator:åse"}).size(), 3u);
    EXPECT_EQ(find("all", {"creator:åse", "-moves"}).size(), 1u);
    EXPECT_EQ(find("all", {"-nonsense"}).size(), 4u);

    HttpReply identifiers =
        Get("all", "/get_files/file_metadata", {{"file_ids", ToJson(everything)}, {"only_return_identifiers", true}});
    auto find_id = [&](const std::string& name) {
        for (const JsonValue& file : AsList(At(identifiers.json, "metadata"))) {
            if (AsText(At(file, "hash")) == hashes[name]) return FromJson<int64_t>(At(file, "file_id"));
        }
        ADD_FAILURE() << name << " is missing in " << identifiers.body;
        return int64_t{0};
    };
    int64_t video_id = find_id("c video.mp4");
    auto size = std::filesystem::file_size(files_ / "c video.mp4");
    const std::string video_description =
        "{\"metadata\": [{\"file_id\": " + std::to_string(video_id) + ", \"hash\": \"" + hashes["c video.mp4"] +
        "\", \"size\": " + std::to_string(size) +
        ", \"mime\": \"video/mp4\", \"width\": 320, \"height\": 200, \"duration\": 2000, \"num_frames\": 10, "
        "\"num_words\": null, \"has_audio\": true, \"known_urls\": [\"http://example.com/1\"], "
        "\"service_names_to_statuses_to_tags\": {\"my tags\": {\"0\": [\"creator:\\u00e5se\", \"moves\"], \"2\": "
        "[\"cat\"]}, \"shared tags\": {\"1\": [\"cat\"]}, \"all known tags\": {\"0\": [\"creator:\\u00e5se\", "
        "\"moves\"], \"1\": [\"cat\"], \"2\": [\"cat\"], \"3\": []}}}]}";
    EXPECT_EQ(Post("all", "/add_urls/associate_url",
                   {{"hash", hashes["c video.mp4"]}, {"url_to_add", "http://example.com/1"}})
                  .status,
              200);
    EXPECT_EQ(Get("all", "/get_files/file_metadata", {{"file_ids", JsonList{video_id}}}).body, video_description);
    EXPECT_EQ(Get("all", "/get_files/file_metadata", {{"hashes", JsonList{hashes["c video.mp4"]}}}).body,
              video_description);

    // Fetch files and thumbnails.
    for (const char* name : {"a picture.png", "b animation.gif", "c video.mp4", "d song.mp3"}) {
        EXPECT_EQ(Get("all", "/get_files/file", {{"file_id", find_id(name)}}).body, ReadFile(files_ / name));
        HttpReply thumbnail = Get("all", "/get_files/thumbnail", {{"hash", hashes[name]}});
        if (std::string_view(name) == "d song.mp3") {
            EXPECT_EQ(thumbnail.status, 404);
            EXPECT_EQ(thumbnail.body, "Could not find that file!");
        } else {
            EXPECT_THAT(thumbnail.headers, HasSubstr("Content-Type: application/octet-stream"));
            EXPECT_THAT(thumbnail.body, testing::AnyOf(StartsWith("\x89PNG"), StartsWith("\xff\xd8")));
        }
    }

    // End the day, and find everything again the next morning. Sessions are over, keys are not.
    std::string session = ReadReply<std::string>(Get("all", "/session_key"), "session_key");
    auto call_in_session = [&] {
        return Curl({"-H", "Tarvel-Client-API-Session-Key: " + session, GetURL("/get_files/search_files")});
    };
    EXPECT_EQ(ReadReply<std::vector<int64_t>>(call_in_session(), "file_ids"), everything);
    Stop();
    Start();
    EXPECT_EQ(call_in_session().status, 419);
    EXPECT_EQ(find("all", {}), everything);
    EXPECT_EQ(Get("all", "/get_files/file_metadata", {{"file_ids", JsonList{video_id}}}).body, video_description);
    EXPECT_EQ(Get("all", "/get_files/file", {{"file_id", video_id}}).body, ReadFile(files_ / "c video.mp4"));
    Stop();
}

// ---- what is refused

TEST_F(ClientAPI, AnswersAboutURLsAndCookies) {
    WithLibrary([](TarvelDB& db) {
        NetworkDomainManager domains;
        domains.SetURLClasses({std::make_shared<URLClass>("example post")});
        db.WriteSynchronous(action::write_serialisable, StoredObject::From(domains));
    });
    MakeMixedFiles(files_.path());
    Start();
    const char* url = "http://example.com/post/page.php?s=view&id=5&from=mail";
    auto hash = ReadReply<std::string>(Upload("all", "/add_files/add_file", files_ / "a picture.png"), "hash");
    EXPECT_EQ(Post("all", "/add_urls/associate_url", {{"hash", hash}, {"url_to_add", "example.com"}}).status, 400);
    Post("all", "/add_urls/associate_url", {{"hash", hash}, {"url_to_add", url}});
    EXPECT_EQ(Get("all", "/add_urls/get_url_info", {{"url", url}}).json,
              ParseJson(R"({"normalised_url": "https://example.com/post/page.php?id=5&page=1&s=view", "url_type": 0,
                            "url_type_string": "post url", "match_name": "example post", "can_parse": false})"));
    EXPECT_THAT(Get("all", "/add_urls/get_url_files", {{"url", url}}).body, HasSubstr(hash));
    EXPECT_THAT(Get("all", "/add_urls/get_url_files", {{"url", PercentEncode(url, "")}}).body, HasSubstr(hash));
    Post("all", "/add_urls/associate_url", {{"hash", hash}, {"urls_to_delete", {url, "no URL"}}});
    EXPECT_THAT(Get("all", "/add_urls/get_url_files", {{"url", url}}).body, Not(HasSubstr(hash)));
    EXPECT_EQ(Get("all", "/add_urls/get_url_info", {{"url", "example.com"}}).status, 400);

    auto set = [&](const char* key_name, const char* rows) {
        return Post(key_name, "/manage_cookies/set_cookies", JsonMap{{"cookies", ParseJson(rows)}}).status;
    };
    EXPECT_EQ(set("all", "[]"), 403);
    EXPECT_EQ(set("cookies", R"([["a", "1", ".a.com", "/", 4000000000], ["b", "2", "x.a.com", "/", null]])"), 200);
    EXPECT_EQ(set("cookies", R"([["b", null, "x.a.com", "/", null], ["c", "3", ".a.com", "/"]])"), 400);
    EXPECT_EQ(set("cookies", R"([["d", 4, ".a.com", "/", null]])"), 400);
    EXPECT_EQ(Get("cookies", "/manage_cookies/get_cookies", {{"domain", "www.a.com"}}).json,
              ParseJson(R"({"cookies": [["a", "1", ".a.com", "/", 4000000000]]})"));
    Stop();
}

TEST_F(ClientAPI, RefusesWhatTheKeyDoesNotPermit) {
    MakeMixedFiles(files_.path());
    Start();
    auto add = [&](const char* name, const char* tag) {
        auto hash = ReadReply<std::string>(Upload("all", "/add_files/add_file", files_ / name), "hash");
        Post("all", "/add_tags/add_tags", {{"hash", hash}, {"service_names_to_tags", {{"my tags", {tag}}}}});
        return hash;
    };
    const std::string cat = add("a picture.png", "cat");
    add("b animation.gif", "dog");
    auto find = [&](const char* tag) {
        return ReadReply<std::vector<int64_t>>(Get("all", "/get_files/search_files", {{"tags", {tag}}}), "file_ids")
            .at(0);
    };
    int64_t cat_id = find("cat"), dog_id = find("dog");

    struct Case {
        const char* key_name;
        const char* path;
        JsonValue arguments;
        int status;
        std::string text;
    };
    const std::string unknown(64, 'f');
    const Case cases[] = {
        {"", "/get_files/search_files", JsonMap(), 401, "No access key or session key provided!"},
        {"nothing", "/get_files/search_files", JsonMap(), 403, "You do not have permission to: search for files"},
        {"nothing", "/add_tags/clean_tags", {{"tags", {"a"}}}, 403, "You do not have permission to: add tags to files"},
        {"all", "/add_tags/add_tags", JsonMap(), 404, "This service does not support that request!"},
        {"", "/request_new_permissions", {{"name", "x"}, {"basic_permissions", {0}}}, 403, "review services"},

        {"all", "/get_files/file", JsonMap(), 400, "Please include a file_id or hash parameter!"},
        {"all", "/get_files/file_metadata", JsonMap(), 400, "Please include a file_ids or hashes parameter!"},
        {"all", "/get_files/file", {{"hash", unknown}}, 404, "One or more of those file identifiers was missing!"},
        {"all", "/get_files/thumbnail", {{"file_id", 99999}}, 404, "One or more of those file identifiers"},
        {"all", "/get_files/file_metadata", {{"hashes", {cat, unknown}}}, 404, "One or more of those file identifiers"},
        {"all",
         "/get_files/file_metadata",
         {{"hashes", {unknown}}, {"only_return_identifiers", true}},
         404,
         "missing!"},
        {"all", "/get_files/file", {{"hash", "no hash"}}, 400, "I was expecting to parse 'hash' as a hex string"},

        // A key that may search for cats only.
        {"only cats", "/get_files/file", {{"file_id", cat_id}}, 400, "please run the search again!"},
        {"only cats", "/get_files/search_files", {{"tags", {"dog"}}}, 403, "Your tag search permissions are: only "},
        {"only cats", "/get_files/search_files", {{"tags", {"-dog"}}}, 403, "Your tag search permissions are: only "},
        {"only cats", "/get_files/search_files", {{"tags", {"cat"}}}, 200, ""},
        {"only cats", "/get_files/file", {{"file_id", cat_id}}, 200, ""},
        {"only cats", "/get_files/file", {{"hash", cat}}, 403, "You do not have permission to see all files"},
        {"only cats",
         "/get_files/file_metadata",
         {{"file_ids", {cat_id, dog_id}}},
         403,
         "You asked to see 2 files, but you were only authorised to see 1 of them!"},
    };
    for (const Case& test : cases) {
        HttpReply reply = Get(test.key_name, test.path, test.arguments);
        EXPECT_EQ(reply.status, test.status) << test.path << DumpJson(test.arguments);
        EXPECT_THAT(reply.body, HasSubstr(test.text));
    }

    const JsonValue tags{{"my tags", {"a"}}};
    const Case posts[] = {
        {"nothing", "/add_files/add_file", {{"path", "/x"}}, 403, "You do not have permission to: import files"},
        {"all", "/add_files/add_file", JsonMap(), 400, "The required parameter \"path\" was missing!"},
        {"all", "/add_files/add_file", {{"path", "/no/file"}}, 400, "Path \"/no/file\" does not exist!"},
        {"all", "/add_files/add_file", {{"path", "/dev/zero"}}, 400, "Path \"/dev/zero\" is not a file!"},
        {"all", "/add_tags/add_tags", {{"service_names_to_tags", tags}}, 400, "There were no hashes given!"},
        {"all",
         "/add_tags/add_tags",
         {{"hash", ""}, {"service_names_to_tags", tags}},
         400,
         "There were no hashes given!"},
        {"all",
         "/add_tags/add_tags",
         {{"hash", "x"}},
         400,
         "I was expecting to parse 'hash' as a hex string, but it failed."},
        {"all", "/add_tags/add_tags", {{"hashes", {"x"}}}, 400, "'hashes' as a list of hex strings, but it failed."},
        {"all",
         "/add_tags/add_tags",
         {{"hash", cat}, {"service_names_to_tags", {{"no tags", {"a"}}}}},
         400,
         "Could not find the service \"no tags\"!"},
        {"all", "/add_urls/associate_url", {{"hash", cat}}, 400, "Did not find any URLs to add or delete!"},
        {"all",
         "/add_urls/associate_url",
         {{"url_to_add", "http://a.b"}},
         400,
         "Did not find any hashes to apply the urls to!"},
        {"all", "/add_tags/add_tags", JsonList{1}, 400, "The given parameter did not seem to be a JSON Object!"},
    };
    for (const Case& test : posts) {
        HttpReply reply = Post(test.key_name, test.path, test.arguments);
        EXPECT_EQ(reply.status, test.status) << test.path << DumpJson(test.arguments);
        EXPECT_THAT(reply.body, HasSubstr(test.text));
    }

    // Keys may stand among the arguments, but a header wins.
    std::string by_argument = GetURL("/get_files/search_files?Tarvel-Client-API-Access-Key=");
    EXPECT_EQ(Curl({by_argument + keys_["all"]}).status, 200);
    EXPECT_EQ(Curl({by_argument + unknown}).body, "Did not find an entry for that access key!");
    EXPECT_EQ(Curl({"-H", "tarvel-client-api-access-key: " + keys_["nothing"], by_argument + keys_["all"]}).status,
              403);
    EXPECT_EQ(Curl({"-H", "Tarvel-Client-API-Session-Key: " + unknown, by_argument + keys_["all"]}).status, 419);
    EXPECT_EQ(Curl({"-H", "Tarvel-Client-API-Access-Key: x", by_argument + keys_["all"]}).status, 500);
    EXPECT_EQ(Curl({"-H", "Content-Type: what/ever", "-d", "{}", GetURL("/add_tags/add_tags")}).body,
              "Did not recognise Content-Type header!");

    // What is too large, or may not be sent, is refused before it is.
    auto announce = [&](const char* content_type, const std::string& key) {
        return Curl({"-m", "30", "-H", "Tarvel-Client-API-Access-Key:" + key, "-H",
                     std::string("Content-Type: ") + content_type, "-H", "Content-Length: 1000000000", "-d", "{",
                     GetURL("/add_files/add_file")});
    };
    EXPECT_EQ(announce("image/png", "").body, "No access key or session key provided!");
    EXPECT_EQ(announce("image/png", keys_["nothing"]).body, "You do not have permission to: import files");
    EXPECT_EQ(announce("application/json", "").status, 413);
    Stop();

    WithLibrary([&](TarvelDB& db) {  // asking for an unknown file does not make it known
        EXPECT_TRUE(db.Read(action::hashes_to_hash_ids, {Bytes::FromHex(unknown)}).empty());
    });
}

// ---- tags and their services

TEST_F(ClientAPI, ParsesALargeBodyOnlyForAnAdmittedCaller) {
    Start();
    const auto post = [&](const std::string& key, const char* end) {
        std::ofstream(files_ / "body") << fmt::format(
            R"({{"padding": "{}", "Tarvel-Client-API-Access-Key" : "{}", "hash": "{}", "service_names_to_tags": {{"my tags": ["a"]}}{})",
            std::string(400'000, 'x'), key, std::string(64, 'a'), end);
        return Curl({"-H", "Content-Type: application/json", "--data-binary", "@" + (files_ / "body").string(),
                     GetURL("/add_tags/add_tags")})
            .status;
    };
    EXPECT_EQ(post(keys_["all"], "}"), 200);
    EXPECT_EQ(post(std::string(64, '0'), "no JSON"), 403);
    EXPECT_EQ(post("", "no JSON"), 401);
}

TEST_F(ClientAPI, ChangesTagsAsEachServiceWantsIt) {
    const ServiceKey repository("repository");
    const std::string hash(64, 'a');
    auto add = [](ContentType type, ContentUpdateRow row) { return ContentUpdate(type, CONTENT_UPDATE_ADD, row); };
    WithLibrary([&](TarvelDB& db) {
        Hashes hashes{Bytes::FromHex(hash)};
        ServiceKeysToContentUpdates updates{{repository,
                                             {add(CONTENT_TYPE_MAPPINGS, MappingRow{"plain", hashes}),
                                              add(CONTENT_TYPE_MAPPINGS, MappingRow{"explained", hashes})}},
                                            {DEFAULT_LOCAL_TAG_SERVICE_KEY,
                                             {add(CONTENT_TYPE_TAG_SIBLINGS, TagPairRow{"kitty", "cat"}),
                                              add(CONTENT_TYPE_TAG_PARENTS, TagPairRow{"cat", "animal"})}}};
        db.WriteSynchronous(action::content_updates, std::make_shared<const ServiceKeysToContentUpdates>(updates),
                            true);
    });
    Start();
    auto change = [&](const std::string& service, const JsonValue& actions, bool add_siblings_and_parents = true) {
        JsonValue body{{"hash", hash},
                       {"add_siblings_and_parents", add_siblings_and_parents},
                       {"service_names_to_actions_to_tags", JsonMap{{service, actions}}}};
        EXPECT_EQ(Post("all", "/add_tags/add_tags", body).status, 200);
    };
    change("shared tags", {{"0", {"added"}}, {"2", {"Pended", "taken back"}}});
    change("shared tags", {{"3", {"taken back"}}, {"4", {"plain", {"explained", "it is wrong"}}}});
    change("my tags", {{"0", {"kitty"}}, {"2", {"pended"}}});
    change("my tags", {{"0", {"kitty"}}}, false);
    Stop();
    WithLibrary([&](TarvelDB& db) {
        auto tags = db.Read(action::media_results, {Bytes::FromHex(hash)}, true).at(0)->GetTagsManager();
        EXPECT_EQ(tags->GetCurrent(repository), (TagSet{"explained", "plain"}));
        EXPECT_EQ(tags->GetPending(repository), TagSet{"pended"});
        EXPECT_EQ(tags->GetPetitioned(repository), (TagSet{"explained", "plain"}));
        EXPECT_EQ(tags->GetCurrent(DEFAULT_LOCAL_TAG_SERVICE_KEY), (TagSet{"animal", "cat", "kitty"}));
    });
    EXPECT_THAT(Sqlite(folder_ / "client.master.db").QueryList<std::string>("SELECT text FROM texts;"),
                testing::IsSupersetOf({"Petitioned from API", "it is wrong"}));
}

// ---- the local booru

TEST_F(ClientAPI, SharesFilesAsWebPages) {
    MakeMixedFiles(files_.path());
    Start();
    std::vector<Hash> hashes;
    for (const char* name : {"a picture.png", "c video.mp4", "d song.mp3"}) {
        hashes.push_back(
            Bytes::FromHex(ReadReply<std::string>(Upload("all", "/add_files/add_file", files_ / name), "hash")));
    }
    Stop();
    Bytes open_share("open"), old_share("old");
    WithLibrary([&](TarvelDB& db) {
        auto add = [&](const Bytes& key, std::optional<int64_t> timeout, const std::string& name,
                       const std::string& text) {
            YamlValue share;
            share.Set("name", name);
            share.Set("text", text);
            share.Set("timeout", timeout);
            share.Set("hashes", hashes);
            db.WriteSynchronous(action::write_local_booru_share, key, share);
        };
        add(open_share, {}, "<b>Cats & dogs</b>", "first\nsecond <script>alert(1)</script>");
        add(old_share, 1000, "", "");
    });
    Start();
    auto get = [&](const std::string& path, const Bytes& share_key, const std::string& more = {}) {
        return Curl(
            {"http://127.0.0.1:" + std::to_string(booru_port_) + path + "?share_key=" + share_key.ToHex() + more});
    };
    auto of = [](const Hash& hash) { return "&hash=" + hash.ToHex(); };

    HttpReply gallery = get("/gallery", open_share);
    EXPECT_THAT(gallery.headers, HasSubstr("Content-Type: text/html"));
    EXPECT_THAT(
        gallery.body,
        AllOf(HasSubstr("<title>&lt;b&gt;Cats &amp; dogs&lt;/b&gt;</title>"), HasSubstr("This share does not expire."),
              HasSubstr("<p>first</p><p>second &lt;script&gt;"), Not(HasSubstr("<script>")),
              HasSubstr("<img src=\"thumbnail?share_key=" + open_share.ToHex() + of(hashes[2]) + "\">")));
    EXPECT_THAT(get("/page", open_share, of(hashes[1])).body,
                AllOf(HasSubstr("<video width=\"320\" height=\"200\" src=\"file?share_key="),
                      HasSubstr("link to video/mp4 file")));
    HttpReply file = get("/file", open_share, of(hashes[0]));
    EXPECT_EQ(file.body, ReadFile(files_ / "a picture.png"));
    EXPECT_THAT(file.headers, HasSubstr("Content-Type: image/png"));
    EXPECT_EQ(get("/thumbnail", open_share, of(hashes[0])).status, 200);
    HttpReply icon = get("/thumbnail", open_share, of(hashes[2]));
    EXPECT_THAT(icon.headers, HasSubstr("Content-Type: image/png"));
    EXPECT_THAT(icon.headers, HasSubstr("filename=\"audio.png\""));
    EXPECT_EQ(get("/style.css", open_share).status, 200);

    EXPECT_EQ(get("/gallery", Bytes("none")).body, "Did not find that share on this booru.");
    EXPECT_EQ(get("/file", open_share, of(Bytes("none"))).body, "That file was not found in that share.");
    const std::string name = hashes[2].ToHex();  // a share keeps the record of a file that was deleted
    std::filesystem::remove(folder_.path() / "client_files" / ("f" + name.substr(0, 2)) / (name + ".mp3"));
    EXPECT_EQ(get("/file", open_share, of(hashes[2])).body, "Could not find that file!");  // not where it was
    for (const char* path : {"/gallery", "/page", "/file", "/thumbnail"}) {
        HttpReply reply = get(path, old_share, of(hashes[0]));
        EXPECT_EQ(reply.status, 403);
        EXPECT_EQ(reply.body, "This share has expired.");
    }
    Stop();
}

}  // namespace tarvel::client
