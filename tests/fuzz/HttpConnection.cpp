// What a stranger may send to an open port: everything gets an answer or the end of the connection.

#include <arpa/inet.h>
#include <cstdlib>
#include <sys/socket.h>
#include <unistd.h>

#include "foundation/network/http/TarvelService.h"
#include "foundation/runtime/threads/WorkerPools.h"

using namespace tarvel;

namespace {

struct Service : ServedService {
    ServiceKey key{"key"};
    const ServiceKey& GetServiceKey() const override { return key; }
    ServiceType GetServiceType() const override { return TAG_REPOSITORY; }
    std::string GetName() const override { return "fuzz"; }
    bool AllowsNonLocalConnections() const override { return true; }
    bool SupportsCORS() const override { return true; }
    bool LogsRequests() const override { return false; }
    bool BandwidthOK() const override { return true; }
    void ReportDataUsed(int64_t) override {}
    void ReportRequestUsed() override {}
};

struct Site : TarvelService {
    class Upload : public TarvelResource {
    public:
        using TarvelResource::TarvelResource;
        ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
            GetBodyKind(request);
            ParseTarvelNetworkAccessKey(request);
            return ResponseContext(200, APPLICATION_OCTET_STREAM, request.body.Read(1 << 20));
        }
    };
    Site() : TarvelService(std::make_shared<Service>()) { AddResource<Upload>("u", REMOTE_DOMAIN); }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static WorkerPools workers;
    static HttpServer server(workers);
    static auto listener = server.Listen(0, std::make_shared<Site>());

    int connection = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(listener->GetPort()));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    timeval patience = {20, 0};
    setsockopt(connection, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof(patience));
    if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0) abort();
    (void)!send(connection, data, size, MSG_NOSIGNAL);
    shutdown(connection, SHUT_WR);
    char buffer[4096];
    ssize_t count;
    while ((count = read(connection, buffer, sizeof(buffer))) > 0) {
    }
    if (count < 0 && errno == EAGAIN) abort();  // neither an answer nor an end
    close(connection);
    return 0;
}
