// The client API of the client itself, on a library of a million files, called over kept connections while it imports
// others: records of files and searches beside what the database alone takes for them, small calls, and a large file.
// Needs curl and wrk.

#include <fstream>

#include <opencv2/imgcodecs.hpp>

#include "bench/client/db/LargeLibrary.h"
#include "client/controller/Boot.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/options/MediaSort.h"
#include "client/http/api/APIManager.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/base/Collections.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/runtime/system/Processes.h"

using namespace tarvel;
using namespace tarvel::client;
using namespace tarvel::client::bench;

namespace {

constexpr int PORT = 20445;
constexpr const char* ADDRESS = "http://127.0.0.1:20445";
constexpr size_t FILES_OF_A_PAGE = 256;

std::string access_key;

std::string Curl(std::vector<std::string> words) {
    words.insert(words.begin(), {"curl", "-s", "-S", "-H", "Tarvel-Client-API-Access-Key: " + access_key});
    auto result = RunProcess(words, {.timeout = 300});
    if (!result.errors.empty()) std::printf("curl: %s\n", result.errors.c_str());
    return result.output;
}

JsonValue AddFile(const std::filesystem::path& file) {
    return ParseJson(Curl({"-H", "Content-Type: application/json", "-d", DumpJson({{"path", file.string()}}),
                           std::string(ADDRESS) + "/add_files/add_file"}));
}

// Calls the paths one after another over one connection, and gives the shortest time.
double TimeCalls(const std::vector<std::string>& paths) {
    std::vector<std::string> words{"-w", "%{time_total}\n"};
    for (const std::string& path : paths) words.insert(words.end(), {"-o", "/dev/null", ADDRESS + path});
    std::istringstream output(Curl(words));
    double best = 1e9;
    for (double seconds; output >> seconds;) best = std::min(best, seconds);
    return best;
}

void CreateFileFolders(const std::filesystem::path& library) {
    for (const std::string& prefix : IterateHexPrefixes()) {
        for (const char* kind : {"f", "t"})
            std::filesystem::create_directories(library / "client_files" / (kind + prefix));
    }
}

void SwitchOn(TarvelDB& db) {
    auto permissions = std::make_shared<APIPermissions>(
        "bench", GenerateKey(),
        APIPermissions::BasicPermissions{CLIENT_API_PERMISSION_ADD_FILES, CLIENT_API_PERMISSION_SEARCH_FILES});
    access_key = permissions->GetAccessKey().ToHex();
    APIManager manager;
    manager.AddAccess(permissions);
    db.WriteSynchronous(action::write_serialisable, StoredObject::From(manager));

    auto all = db.Read(action::services, {});
    for (auto& service : all) {
        if (service->GetServiceType() != CLIENT_API_SERVICE) continue;
        auto settings = GenerateDefaultServiceDictionary(CLIENT_API_SERVICE);
        settings.Set("port", PORT);
        service = GenerateService(service->GetServiceKey(), CLIENT_API_SERVICE, service->GetName(), settings);
    }
    db.WriteSynchronous(action::update_services, all);
}

struct Floors {
    double metadata = 1e9;
    double search = 1e9;
};

std::vector<HashId> ChooseFiles(std::mt19937_64& random) {
    std::vector<HashId> hash_ids;
    while (hash_ids.size() < FILES_OF_A_PAGE) hash_ids.push_back(1 + int64_t(random() % 1000000));
    return hash_ids;
}

Floors MeasureDatabase(TarvelDB& db) {
    Floors floors;
    std::mt19937_64 random(1);
    FileQuery query;
    query.context = std::make_shared<const FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                                                              Predicates{Predicate(PREDICATE_TYPE_TAG, TAG_ON_1000)});
    query.sort_by = std::make_shared<const MediaSort>(SORT_FILES_BY_IMPORT_TIME, SORT_DESC);
    for (int i = 0; i < 20; ++i) {
        auto hash_ids = ChooseFiles(random);
        floors.metadata = std::min(floors.metadata, Time([&] { db.Read(action::media_results_from_ids, hash_ids); }));
        floors.search = std::min(floors.search, Time([&] { db.Read(action::file_query_ids, query); }));
    }
    return floors;
}

void MeasureCalls(const Floors& floors) {
    std::mt19937_64 random(2);
    std::vector<std::string> pages, searches;
    for (int i = 0; i < 21; ++i) {
        std::string hash_ids = PercentEncode(DumpJson(ToJson(ChooseFiles(random))));
        pages.push_back("/get_files/file_metadata?file_ids=" + hash_ids);
        searches.push_back("/get_files/search_files?tags=" + PercentEncode(DumpJson(JsonList{TAG_ON_1000})));
    }
    PrintFigure("records of 256 files", TimeCalls(pages), floors.metadata);
    PrintFigure("search that finds 1,000 files", TimeCalls(searches), floors.search);
    std::printf("%s\n",
                RunProcess({"wrk", "-t2", "-c20", "-d5", "--latency", "-H",
                            "Tarvel-Client-API-Access-Key: " + access_key, std::string(ADDRESS) + "/verify_access_key"})
                    .output.c_str());
}

// Makes pictures and adds them until it should stop.
void Import(const std::filesystem::path& folder, std::stop_token stop) {
    double start = GetNowPrecise();
    int count = 0;
    cv::Mat picture(800, 1000, CV_8UC3);
    for (; !stop.stop_requested(); ++count) {
        cv::randu(picture, 0, 255);
        cv::imwrite(folder / "picture.jpg", picture);
        AddFile(folder / "picture.jpg");
    }
    std::printf("%.0f pictures a second were imported meanwhile\n", count / (GetNowPrecise() - start));
}

std::string GetPeakMemory(const std::filesystem::path& folder) {
    std::string process, line;
    std::getline(std::ifstream(folder / "client_running") >> std::ws, process);
    std::ifstream status("/proc/" + process + "/status");
    while (std::getline(status, line) && !line.starts_with("VmHWM")) {
    }
    return line;
}

void MeasureLargeFile(const std::filesystem::path& folder) {
    std::filesystem::path file = folder / "large.zip";
    RunProcess({"sh", "-c", "(printf 'PK\\003\\004'; head -c 1000000000 /dev/urandom) > '" + file.string() + "'"});
    std::string hash = FromJson<std::string>(At(AddFile(file), "hash"));
    std::string url = ADDRESS + ("/get_files/file?hash=" + hash);
    std::string memory = GetPeakMemory(folder);
    double best = 0;
    for (int i = 0; i < 5; ++i)
        best = std::max(best, std::atof(Curl({"-o", "/dev/null", "-w", "%{speed_download}", url}).c_str()));
    std::printf("a file of 1 GB %30.0f MB/s\nmemory before it   %s\nafter it           %s\n", best / 1e6,
                memory.c_str(), GetPeakMemory(folder).c_str());
}

}  // namespace

int main() {
    RegisterClientObjects();
    const LibraryCopy copy(GetLargeLibrary(1000000));
    const std::filesystem::path& folder = copy.GetFolder();
    CreateFileFolders(folder);
    Floors floors;
    {
        Publisher publisher;
        WorkerPools workers;
        {
            BenchDB db(publisher, workers, folder);
            db.Start();
            SwitchOn(db);
            floors = MeasureDatabase(db);
        }
        workers.Shutdown();
        workers.Join();
    }

    auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../tarvel/client";
    {
        ChildProcess client({program, "-d=" + folder.string()});
        while (!LocalPortInUse(PORT)) Sleep(0.1);
        std::printf("at rest\n");
        MeasureCalls(floors);
        std::printf("while it imports\n");
        {
            std::jthread import([&](std::stop_token stop) { Import(folder, stop); });
            MeasureCalls(floors);
        }
        MeasureLargeFile(folder);
    }
}
