#include "client/downloader/services/LocalServerSetup.h"

#include <sys/eventfd.h>

#include <fmt/format.h>

#include "client/downloader/services/ServerAdministration.h"
#include "client/downloader/services/ServerProbes.h"
#include "foundation/base/Clock.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/model/Keys.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/network/repository/InitialRegistrationKey.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

constexpr double MAX_START_TIME = 30;  // seconds

void StartServer(const std::filesystem::path& db_dir) {
    const std::filesystem::path program = GetInstallation().base_dir / (PLATFORM_WINDOWS ? "server.exe" : "server");
    const FileDescriptor readable(eventfd(1, EFD_CLOEXEC));  // so RunDetached does not wait for the server's end
    RunDetached({program.string(), fmt::format("-d={}", db_dir.string())}, readable.get());

    const double deadline = GetNowPrecise() + MAX_START_TIME;
    while (!LocalPortInUse(DEFAULT_SERVER_ADMIN_PORT)) {
        if (TimeHasPassedPrecise(deadline)) throw ConnectionException("The server's port did not appear!");
        SleepUnlessShuttingDown(0.5);
    }
}

}  // namespace

void SetUpLocalServer(const ImportContext& client, const std::filesystem::path& db_dir,
                      const std::function<ServiceKey(const repository::Credentials&)>& add_admin_service) {
    if (LocalPortInUse(DEFAULT_SERVER_ADMIN_PORT)) {
        return ShowText(
            fmt::format("The server appears to be already running. Either that, or something else is using port {}.",
                        DEFAULT_SERVER_ADMIN_PORT));
    }
    ShowText("Starting server…");
    if (!ReportErrors([&] { StartServer(db_dir); },
                      [] {
                          ShowText(fmt::format("I tried to start the server, but something failed!\n{}",
                                               DescribeError().trace));
                      })) {
        return;
    }

    ShowText("Creating admin service…");
    repository::Credentials credentials("127.0.0.1", DEFAULT_SERVER_ADMIN_PORT);
    credentials.SetAccessKey(FetchAccessKey(client, credentials, Bytes(repository::GetInitialRegistrationKey())));
    const ServerAdministration server(client, add_admin_service(credentials));
    ShowText("Admin service initialised.");

    ShowText("Creating tag and file services…");
    using server::ServerService;
    const ServerAdministration::Services former = server.GetServices();
    ServerAdministration::Services services = former;
    services.push_back(
        ServerService::GenerateService(GenerateKey(), TAG_REPOSITORY, "tag service", DEFAULT_SERVICE_PORT));
    services.push_back(
        ServerService::GenerateService(GenerateKey(), FILE_REPOSITORY, "file service", DEFAULT_SERVICE_PORT + 1));
    server.SetServices(former, services);
    ShowText("Done! Check services->review services to see your new server and its services.");
}

}  // namespace tarvel::client
