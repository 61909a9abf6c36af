#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <sys/types.h>
#include <vector>

namespace tarvel::test {

// A whole server in a process of its own, which can be killed, and whose clock can be set ahead. It looks all the time
// whether an update is due. What it prints is in the file "output" of its folder. For tests that have no other thread
// when it starts.
class TestServer {
public:
    // A new server, or the one that lives in the folder already.
    explicit TestServer(std::filesystem::path folder);
    ~TestServer();

    void Start(std::vector<int> ports = {});  // waits until these answer, too
    int Stop();                               // as a system does at shutdown; gives the exit code
    void Kill();                              // as a power cut does, as far as the process can see

    void AdvanceClock(double seconds) { *clock_offset_ += seconds; }

    int GetAdminPort() const { return admin_port_; }
    const std::filesystem::path& GetFolder() const { return folder_; }

    // Runs other code in a process of its own, so that its threads and flags end with it.
    void RunApart(const std::function<void()>& code);

private:
    pid_t StartProcess(const std::function<void()>& code);

    const std::filesystem::path folder_;
    const int admin_port_;
    std::atomic<double>* const clock_offset_;  // shared with the process
    pid_t process_ = 0;
};

}  // namespace tarvel::test
