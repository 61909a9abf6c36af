#include <fstream>

#include "client/core/RegisterCoreObjects.h"
#include "client/core/db_actions/ServiceActions.h"
#include "client/core/services/ServiceRestricted.h"
#include "client/db/DB.h"
#include "client/downloader/network/NetworkJobTarvel.h"
#include "foundation/base/Globals.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/http/Certificates.h"
#include "foundation/runtime/system/Processes.h"
#include "tests/client/downloader/network/EngineFixture.h"
#include "tests/support/FreePort.h"

namespace tarvel::client {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class RealPeers : public EngineFixture {
protected:
    // Returns once the program listens on the port.
    std::unique_ptr<ChildProcess> StartListener(const std::vector<std::string>& command, int port) {
        auto process = std::make_unique<ChildProcess>(command);
        EXPECT_TRUE(RunUntil([&] {
            return RunProcess({"bash", "-c", fmt::format("exec 3<>/dev/tcp/127.0.0.1/{}", port)}).exit_code == 0;
        })) << process->GetErrors();
        return process;
    }

    // Each call makes a new self-signed certificate.
    void StartTLSServer() {
        tls_server_.reset();
        std::filesystem::path certificate = folder_.path() / fmt::format("{}.crt", ++certificates_);
        std::filesystem::path key = folder_.path() / fmt::format("{}.key", certificates_);
        GenerateOpenSSLCertAndKeyFile(certificate, key);
        tls_server_ = StartListener({"openssl", "s_server", "-www", "-quiet", "-cert", certificate, "-key", key,
                                     "-accept", fmt::format("127.0.0.1:{}", tls_port_)},
                                    tls_port_);
    }

    std::string FetchOnce(const NetworkJobPtr& job) {
        job->OnlyTryConnectionOnce();
        return Finish(job);
    }

    const int tls_port_ = test::FindFreePort();
    const std::string tls_url_ = fmt::format("https://127.0.0.1:{}/", tls_port_);
    std::unique_ptr<ChildProcess> tls_server_;
    int certificates_ = 0;
};

TEST_F(RealPeers, RequestsGoThroughTheProxyOfTheirScheme) {
    server_.Serve("/", {.body = "page"});
    StartTLSServer();
    options_.SetBoolean("verify_regular_https", false);

    int http_port = test::FindFreePort();
    std::ofstream(folder_.path() / "proxy.conf")
        << fmt::format("Port {}\nListen 127.0.0.1\nBasicAuth me pw\n", http_port);
    auto http_proxy = StartListener({"tinyproxy", "-d", "-c", folder_.path() / "proxy.conf"}, http_port);
    int socks_port = test::FindFreePort();
    auto socks_proxy = StartListener(
        {"microsocks", "-i", "127.0.0.1", "-p", std::to_string(socks_port), "-u", "me", "-P", "pw"}, socks_port);

    for (auto [scheme, port] : {std::pair("http", http_port), {"socks5", socks_port}, {"socks5h", socks_port}}) {
        SCOPED_TRACE(scheme);
        std::string right = fmt::format("{}://me:pw@127.0.0.1:{}", scheme, port);
        std::string wrong = fmt::format("{}://me:wrong@127.0.0.1:{}", scheme, port);
        options_.SetNoneableString("http_proxy", right);
        options_.SetNoneableString("https_proxy", wrong);
        EXPECT_EQ(Get("/"), "page");
        EXPECT_FALSE(server_.GetRequests().back().GetHeader("Proxy-Authorization"));
        EXPECT_EQ(FetchOnce(Make(tls_url_)), "ConnectionException: Could not connect!");

        options_.SetNoneableString("http_proxy", wrong);
        options_.SetNoneableString("https_proxy", right);
        EXPECT_THAT(FetchOnce(Make(server_.GetURL("/"))), HasSubstr("Exception: "));
        EXPECT_THAT(FetchOnce(Make(tls_url_)), HasSubstr("s_server"));
    }
}

TEST_F(RealPeers, WebSitesNeedATrustedCertificate) {
    StartTLSServer();
    EXPECT_THAT(Finish(Make(tls_url_)), StartsWith("ConnectionException: The server's certificate is not trusted"));
    EXPECT_TRUE(waits_.empty());
}

class ServiceJobs : public RealPeers {
protected:
    ServiceJobs() {
        TG::db_synchronous_override = 0;
        RegisterBaseObjects();
        RegisterNetworkObjects();
        RegisterCoreObjects();
        db_.Start();
        auto services = db_.Read(action::services, {});
        services.push_back(GenerateService(key_, TAG_REPOSITORY, "tags"));
        db_.WriteSynchronous(action::update_services, services);
        services_->Refresh(db_);
    }

    std::string Ask(const std::string& url) {
        auto job = std::make_shared<NetworkJobTarvel>(key_, "GET", url);
        job->SetForLogin(true);
        return Finish(job);
    }

    const ServiceKey key_{"repository"};
    RunningClient client_;
    DB db_{publisher_, workers_, folder_.path(), &client_};
};

TEST_F(ServiceJobs, RefuseAChangedCertificateUntilItIsAccepted) {
    const char* reached = "WrongServiceTypeException: Target was not a tarvel tag repository!";
    StartTLSServer();
    EXPECT_EQ(Ask(tls_url_), reached);
    EXPECT_EQ(Ask(tls_url_), reached);
    StartTLSServer();
    EXPECT_THAT(Ask(tls_url_), StartsWith("CertificateChangedException"));
    EXPECT_TRUE(waits_.empty());
    engine_->session_manager().ClearPinnedCertificate(key_);
    EXPECT_EQ(Ask(tls_url_), reached);
}

TEST_F(ServiceJobs, CheckWhoAnswers) {
    const std::tuple<const char*, int, const char*> cases[] = {
        {"tarvel tag repository/18", 200, "body"},
        {"tarvel tag repository/18", 503, "ServerBusyException"},
        {"tarvel tag repository/19", 404, "Your client is out of date"},
        {"tarvel tag repository/17", 200, "The server is out of date"},
        {"tarvel file repository/18", 200, "WrongServiceTypeException"},
    };
    for (auto [server, status, outcome] : cases) {
        server_.Serve("/", {.status = status, .body = "body", .headers = {{"Server", server}}});
        EXPECT_THAT(Ask(server_.GetURL("/")), HasSubstr(outcome));
    }
    EXPECT_EQ(server_.GetRequests().back().GetHeader("User-Agent"), "tarvel client/18");

    // Without an access key there is no login, and a service's job does not wait for one.
    EXPECT_THAT(Finish(std::make_shared<NetworkJobTarvel>(key_, "GET", server_.GetURL("/"))),
                StartsWith("CancelledException: This tarvel service ("));
}

}  // namespace
}  // namespace tarvel::client
