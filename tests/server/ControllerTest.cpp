#include <gmock/gmock.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/network/repository/Account.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/system/RunningMarker.h"
#include "foundation/runtime/threads/WorkerPools.h"
#include "server/Controller.h"
#include "server/LocalRequest.h"
#include "tests/support/FreePort.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/WaitFor.h"

namespace tarvel::server {
namespace {

using test::FindFreePort;
using test::TakenPort;

class ServerController : public testing::Test {
protected:
    ServerController() {
        TG::db_synchronous_override = 0;            // nobody pulls the plug here
        setenv("PATH", folder_.path().c_str(), 1);  // no upnpc there that would talk to a real router
        RegisterBaseObjects();
        RegisterNetworkObjects();
    }

    // The account that claims the server.
    static AccountPtr Claim(Controller& controller) {
        Bytes key = controller.Read(action::access_key, SERVER_ADMIN_KEY, Bytes("my key"));
        Bytes account_key = controller.Read(action::account_key_from_access_key, SERVER_ADMIN_KEY, key);
        return controller.Read(action::account, SERVER_ADMIN_KEY, account_key);
    }

    test::TemporaryFolder folder_;
};

TEST_F(ServerController, ReplacesItsServicesWholeOrNotAtAll) {
    Controller controller(folder_.path(), "my key");
    controller.Start();
    controller.InitModel();
    AccountPtr administrator = Claim(controller);
    auto certificate = folder_ / "server.crt";

    auto admin = controller.Read(action::services, {}).front();
    int admin_port = FindFreePort(), repository_port = FindFreePort();
    admin->SetPort(admin_port);
    ServiceKey repository_key = GenerateKey();
    auto make_repository = [&](int port) {
        return ServerService::GenerateService(repository_key, TAG_REPOSITORY, "tags", port);
    };

    TakenPort taken;
    EXPECT_THROW(controller.SetServices(administrator, {admin, make_repository(admin_port)}), BadRequestException);
    EXPECT_THROW(controller.SetServices(administrator, {make_repository(repository_port)}), BadRequestException);
    auto usurper = ServerService::GenerateService(GenerateKey(), SERVER_ADMIN, "admin", FindFreePort());
    auto former = ServerService::GenerateService(SERVER_ADMIN_KEY, TAG_REPOSITORY, "tags", admin_port);
    EXPECT_THROW(controller.SetServices(administrator, {usurper}), BadRequestException);
    EXPECT_THROW(controller.SetServices(administrator, {usurper, former}), BadRequestException);
    EXPECT_THROW(controller.SetServices(administrator, {admin, make_repository(0)}), BadRequestException);
    EXPECT_THROW(controller.SetServices(administrator, {admin, make_repository(65536)}), BadRequestException);
    EXPECT_THROW(controller.SetServices(administrator,
                                        {admin, make_repository(repository_port), make_repository(FindFreePort())}),
                 BadRequestException);
    EXPECT_THROW(controller.SetServices(administrator, {admin, make_repository(taken.Get())}), ServerException);
    EXPECT_FALSE(LocalPortInUse(taken.Get())) << "The test needs a port that is taken on another address only.";
    EXPECT_THROW(controller.SetServices(repository::Account::GenerateUnknownAccount(), {admin}),
                 InsufficientCredentialsException);
    EXPECT_FALSE(LocalPortInUse(admin_port));
    EXPECT_EQ(controller.Read(action::services, {}).size(), 1);

    auto access_keys = controller.SetServices(administrator, {admin, make_repository(repository_port)});
    EXPECT_TRUE(controller.Read(action::verify_access_key, repository_key, access_keys.at(repository_key)));
    EXPECT_EQ(SendLocalRequest(repository_port, "GET", "/", certificate).status, 200);
    EXPECT_EQ(SendLocalRequest(admin_port, "GET", "/busy", certificate).body, "0");

    controller.GetServices(administrator);
    EXPECT_TRUE(controller.SetServices(administrator, {admin}).empty());
    // As if another had done that, who uses the same account.
    EXPECT_THROW(controller.SetServices(administrator, {admin, make_repository(repository_port)}), BadRequestException);
    controller.GetServices(administrator);
    EXPECT_THROW(controller.SetServices(administrator, {admin}, std::vector{admin, make_repository(repository_port)}),
                 BadRequestException)
        << "the list that was edited is outdated, whatever the account has got since";
    EXPECT_FALSE(LocalPortInUse(repository_port));
    EXPECT_TRUE(LocalPortInUse(admin_port));
}

// The program itself, as people and scripts use it.
TEST_F(ServerController, ProgramStartsStopsAndRestarts) {
    auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../tarvel/server";
    ASSERT_TRUE(std::filesystem::exists(program)) << "Build the target server_program first.";
    auto run = [&](const char* action) { return RunProcess({program, action, "-d=" + folder_.path().string()}); };
    auto await = [&](bool running) {
        EXPECT_TRUE(test::WaitFor([&] { return IsAlreadyRunning(folder_.path(), "server") == running; }));
    };

    int port = FindFreePort();
    {
        Controller controller(folder_.path(), "my key");
        controller.Start();
        controller.InitModel();
        auto admin = controller.Read(action::services, {}).front();
        admin->SetPort(port);
        controller.SetServices(Claim(controller), {admin});
    }

    EXPECT_EQ(run("stop").exit_code, 1);
    EXPECT_TRUE(std::filesystem::exists(folder_ / "crash.log"));
    {
        TakenPort taken(port);  // without its administration, nobody could change or stop it
        const ProcessResult blocked = run("start");
        EXPECT_EQ(blocked.exit_code, 1);
        EXPECT_THAT(blocked.output, testing::HasSubstr("Something was already bound to port"));
    }

    std::vector<std::thread> servers;
    for (const char* action : {"start", "restart"}) {
        servers.emplace_back([&run, action] { EXPECT_EQ(run(action).exit_code, 0) << action; });
        if (servers.size() == 2) servers.front().join();  // the restart has ended it
        await(true);
        EXPECT_TRUE(test::WaitFor([&] { return LocalPortInUse(port); }));
    }
    std::filesystem::remove(folder_ / "crash.log");
    const ProcessResult second = run("start");  // has no terminal to ask on
    EXPECT_EQ(second.exit_code, 1);
    EXPECT_EQ(second.output, "The server is already running.\n");
    EXPECT_FALSE(std::filesystem::exists(folder_ / "crash.log"));
    EXPECT_EQ(run("stop").exit_code, 0);
    servers.back().join();
    await(false);
}

}  // namespace
}  // namespace tarvel::server
