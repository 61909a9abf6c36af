#include "tests/support/server/TestServer.h"

#include <csignal>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/RegisterNetworkObjects.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/runtime/database/Sqlite.h"
#include "foundation/runtime/system/FileDescriptor.h"
#include "server/Controller.h"
#include "tests/support/FreePort.h"
#include "tests/support/WaitFor.h"

namespace tarvel::test {

namespace {

class ShiftedClock : public Clock {
public:
    explicit ShiftedClock(const std::atomic<double>& offset) : offset_(offset) {}
    double Now() const override { return Clock::Now() + offset_; }

private:
    const std::atomic<double>& offset_;
};

// Looks after no database: that begins a minute after the start, and refuses all requests meanwhile.
class TestController : public server::Controller {
public:
    using Controller::Controller;
    void MaintainDB(MaintenanceMode, std::optional<int64_t>) override {}
};

void RunServer(const std::filesystem::path& folder) {
    TestController controller(folder);
    std::thread impatience([&] {
        try {
            for (; !TG::view_shutdown; Sleep(0.002)) controller.SyncRepositories();
        } catch (const ShutdownException&) {
        }
    });
    controller.Run();
    impatience.join();
}

}  // namespace

TestServer::TestServer(std::filesystem::path folder)
    : folder_(std::move(folder)),
      admin_port_(FindFreePort()),
      clock_offset_(static_cast<std::atomic<double>*>(
          mmap(nullptr, sizeof(std::atomic<double>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))) {
    RegisterBaseObjects();
    RegisterNetworkObjects();
    std::signal(SIGPIPE, SIG_IGN);    // a killed server ends its connections
    TG::db_synchronous_override = 0;  // nobody pulls the plug here
    if (!std::filesystem::exists(folder_ / "server.db")) {
        RunApart([this] {
            server::Controller controller(folder_);
            controller.Start();
            controller.InitModel();
        });
    }
    Sqlite(folder_ / "server.db")
        .Execute("UPDATE services SET port = ? WHERE service_type = ?;", admin_port_, SERVER_ADMIN);
}

TestServer::~TestServer() {
    Kill();
    munmap(clock_offset_, sizeof *clock_offset_);
}

void TestServer::Start(std::vector<int> ports) {
    ports.push_back(admin_port_);
    process_ = StartProcess([this] {
        setenv("TMPDIR", "/dev/shm", 1);  // another disk than the server's folder, as /tmp often is
        ShiftedClock clock(*clock_offset_);
        ScopedClock scoped(clock);
        RunServer(folder_);
    });
    if (!WaitFor([&] { return std::ranges::all_of(ports, LocalPortInUse); })) {
        throw std::runtime_error("The server does not start!");
    }
}

int TestServer::Stop() {
    int status = -1;
    kill(process_, SIGTERM);
    waitpid(std::exchange(process_, 0), &status, 0);
    return status;
}

void TestServer::Kill() {
    if (process_ == 0) return;
    kill(process_, SIGKILL);
    waitpid(std::exchange(process_, 0), nullptr, 0);
}

void TestServer::RunApart(const std::function<void()>& code) {
    int status = -1;
    waitpid(StartProcess(code), &status, 0);
    EXPECT_EQ(status, 0);
}

pid_t TestServer::StartProcess(const std::function<void()>& code) {
    pid_t process = fork();
    if (process != 0) return process;
    FileDescriptor output(open((folder_ / "output").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600));
    dup2(output.get(), STDOUT_FILENO);
    dup2(output.get(), STDERR_FILENO);
    setenv("PATH", folder_.c_str(), 1);  // no upnpc there that would talk to a real router
    int result = 1;
    try {
        code();
        result = 0;
    } catch (...) {
        PrintException();
    }
    FlushPrinted();
    _exit(result);
}

}  // namespace tarvel::test
