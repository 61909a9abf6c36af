// The HTTP server under load: small requests over kept TLS connections while a large upload is taken in, a large file
// beside what nginx makes of it with the same TLS settings, and what idle connections cost. Needs curl, nginx, openssl
// and wrk.

#include <arpa/inet.h>
#include <cstdio>
#include <fstream>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/network/http/TarvelService.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "foundation/runtime/threads/WorkerPools.h"

namespace {

using namespace tarvel;

struct Service : ServedService {
    ServiceKey key{"key"};
    const ServiceKey& GetServiceKey() const override { return key; }
    ServiceType GetServiceType() const override { return TAG_REPOSITORY; }
    std::string GetName() const override { return "bench"; }
    bool AllowsNonLocalConnections() const override { return true; }
    bool SupportsCORS() const override { return false; }
    bool LogsRequests() const override { return false; }
    bool BandwidthOK() const override { return true; }
    void ReportDataUsed(int64_t) override {}
    void ReportRequestUsed() override {}
};

class Resource : public TarvelResource {
public:
    Resource(std::shared_ptr<ServedService> service, TarvelDomain domain, std::filesystem::path file)
        : TarvelResource(std::move(service), domain), file_(std::move(file)) {}
    void CallbackEstablishAccountFromHeader(TarvelRequest& request) override { ParseTarvelNetworkAccessKey(request); }
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        if (request.query == "file") return ResponseContext(200, APPLICATION_OCTET_STREAM, file_);
        return ResponseContext(200, TEXT_PLAIN, "hello");
    }
    ResponseContext ThreadDoPOSTJob(TarvelRequest&) override { return ResponseContext(200); }

private:
    const std::filesystem::path file_;
};

class Site : public TarvelService {
public:
    Site(std::shared_ptr<ServedService> service, const std::filesystem::path& file)
        : TarvelService(std::move(service)) {
        AddResource<Resource>("path", REMOTE_DOMAIN, file);
    }
};

std::string Run(const std::vector<std::string>& arguments) {
    auto result = RunProcess(arguments, {.timeout = 300});
    if (result.exit_code != 0) std::printf("%s failed: %s\n", arguments.front().c_str(), result.errors.c_str());
    return result.output;
}

double MeasureDownload(const std::string& url) {
    double best = 0;
    for (int i = 0; i < 5; ++i) {
        best = std::max(
            best,
            std::atof(Run({"curl", "-sk", "-H", "Tarvel-Key: 00", "-o", "/dev/null", "-w", "%{speed_download}", url})
                          .c_str()));
    }
    return best / 1e6;
}

int CountThreads() {
    std::ifstream status("/proc/self/status");
    for (std::string name; status >> name;) {
        if (name == "Threads:") break;
    }
    int count = 0;
    status >> count;
    return count;
}

}  // namespace

int main() {
    TemporaryDirectory folder = GetTempDir();
    std::string file = folder.path() / "file", certificate = folder.path() / "certificate", key = folder.path() / "key";
    Run({"sh", "-c", "head -c 1000000000 /dev/urandom > " + file});
    Run({"openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=x", "-keyout", key, "-out",
         certificate});

    WorkerPools workers;
    HttpServer server(workers);
    auto site = std::make_shared<Site>(std::make_shared<Service>(), file);
    auto listener = server.Listen(0, site, HttpServer::Certificate{.certificate = certificate, .key = key});
    std::string url = "https://127.0.0.1:" + std::to_string(listener->GetPort()) + "/path";
    std::vector<std::string> load = {"wrk", "-t2", "-c50", "-d5", "--latency", "-H", "Tarvel-Key: 00", url};

    std::printf("as many small requests as go over 50 kept TLS connections\n%s\n", Run(load).c_str());
    {
        std::jthread upload([&] {
            double start = GetNowPrecise();
            Run({"curl", "-sk", "-H", "Tarvel-Key: 00", "-X", "POST", "-T", file, url});
            std::printf("1 GB uploaded in %.1f s, and meanwhile 2,000 requests a second\n", GetNowPrecise() - start);
        });
        std::ofstream(folder.path() / "pace.lua") << "function delay() return 25 end\n";
        load.insert(load.end() - 1, {"-s", folder.path() / "pace.lua"});
        std::string report = Run(load);
        upload.join();
        std::printf("%s\n", report.c_str());
    }

    int nginx_port = listener->GetPort() == 20443 ? 20444 : 20443;
    std::ofstream(folder.path() / "nginx.conf")
        << "daemon off; worker_processes 4; pid " << folder.path().string() << "/pid; error_log /dev/null; events {}\n"
        << "http { access_log off; sendfile on; server { listen 127.0.0.1:" << nginx_port << " ssl; ssl_certificate "
        << certificate << "; ssl_certificate_key " << key << "; ssl_protocols TLSv1.2 TLSv1.3; root "
        << folder.path().string() << "; } }\n";
    Run({"chmod", "755", folder.path()});
    ChildProcess nginx({"nginx", "-e", "/dev/null", "-c", folder.path() / "nginx.conf"});
    Sleep(1);
    double floor = MeasureDownload("https://127.0.0.1:" + std::to_string(nginx_port) + "/file");
    double speed = MeasureDownload(url + "?file");
    std::printf("a file of 1 GB    %6.0f MB/s    nginx  %6.0f MB/s    %3.0f %%\n", speed, floor, 100 * speed / floor);

    int threads = CountThreads();
    std::vector<int> connections;
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(listener->GetPort()));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    for (int i = 0; i < 1000; ++i) {
        connections.push_back(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        connect(connections.back(), reinterpret_cast<sockaddr*>(&address), sizeof(address));
    }
    Sleep(0.5);
    std::printf("1,000 idle connections started %d threads\n", CountThreads() - threads);
    for (int connection : connections) close(connection);
}
