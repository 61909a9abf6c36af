#include "tests/client/controller/ClientAPI.h"

#include <csignal>
#include <fstream>

#include <gmock/gmock.h>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/ServiceActions.h"
#include "client/db/DB.h"
#include "client/http/APIManager.h"
#include "client/http/RegisterHttpObjects.h"
#include "client/media/RegisterMediaObjects.h"
#include "foundation/base/Globals.h"
#include "foundation/base/PercentEncoding.h"
#include "foundation/base/RegisterBaseObjects.h"
#include "foundation/files/Sha256.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/runtime/Processes.h"
#include "foundation/runtime/WorkerPools.h"
#include "tests/support/FreePort.h"

namespace tarvel::client {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// ---- the program and its callers

ClientAPI::ClientAPI() : port_(test::FindFreePort()), booru_port_(test::FindFreePort()) {
    TG::db_synchronous_override = 0;  // nobody pulls the plug here
    RegisterBaseObjects();
    RegisterNetworkObjects();
    RegisterCoreObjects();
    RegisterMediaObjects();
    RegisterHttpObjects();

    APIManager manager;
    auto add_key = [&](const char* name, std::set<ClientAPIPermission> permissions, TagFilter filter = {}) {
        auto entry = std::make_shared<APIPermissions>(name, GenerateKey(), permissions, filter);
        keys_[name] = entry->GetAccessKey().ToHex();
        manager.AddAccess(entry);
    };
    add_key("all", {CLIENT_API_PERMISSION_ADD_URLS, CLIENT_API_PERMISSION_ADD_FILES, CLIENT_API_PERMISSION_ADD_TAGS,
                    CLIENT_API_PERMISSION_SEARCH_FILES});
    add_key("nothing", {});
    add_key("only cats", {CLIENT_API_PERMISSION_SEARCH_FILES},
            TagFilter({{"", FILTER_BLACKLIST}, {":", FILTER_BLACKLIST}, {"cat", FILTER_WHITELIST}}));

    Start("client is running");  // makes the library
    Stop();
    WithLibrary([&](TarvelDB& db) {
        auto all = db.Read(services, {});
        for (auto& service : all) {
            ServiceType type = service->GetServiceType();
            if (type != CLIENT_API_SERVICE && type != LOCAL_BOORU) continue;
            SerialisableDictionary settings = GenerateDefaultServiceDictionary(type);
            settings.Set("port", type == LOCAL_BOORU ? booru_port_ : port_);
            service = GenerateService(service->GetServiceKey(), type, service->GetName(), settings);
        }
        all.push_back(GenerateService(ServiceKey("repository"), TAG_REPOSITORY, "shared tags"));
        db.WriteSynchronous(update_services, all);
        db.WriteSynchronous(write_serialisable, StoredObject::From(manager));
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
                 "Content-Type: application/json; charset=utf-8", "-d", DumpJson(body), GetURL(path)});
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

}  // namespace tarvel::client
