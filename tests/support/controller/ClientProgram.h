#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <sys/types.h>
#include <vector>

namespace tarvel::test {

class VirtualDisplay;

// The client itself, as people and scripts start it, on a database folder and a virtual display. While a test waits for
// it, Escape is pressed now and then, which closes its message boxes and declines its questions.
class ClientProgram {
public:
    explicit ClientProgram(const std::filesystem::path& folder, const std::vector<std::string>& switches = {},
                           bool with_display = true);
    ~ClientProgram();  // kills it
    ClientProgram(const ClientProgram&) = delete;
    ClientProgram& operator=(const ClientProgram&) = delete;

    // Returns whether it printed the text, also if it did before. Gives up when it has ended.
    bool AwaitOutput(const std::string& text);
    void Signal(int signal);
    void StopDisplay();  // as at the end of a desktop session
    int AwaitEnd();      // the exit code; 128 + signal when a signal ended it

    std::string GetOutput() const;

private:
    bool HasEnded();
    void Pause(double& next_escape);
    // A file that tells the thread sanitizer of the program what is no fault.
    std::filesystem::path GetSuppressions() const { return output_.string() + ".suppressions"; }

    const std::filesystem::path output_;
    std::unique_ptr<VirtualDisplay> display_;
    pid_t process_;
    int status_ = 0;
};

}  // namespace tarvel::test
