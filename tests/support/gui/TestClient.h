#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"

namespace tarvel::client {
class Controller;
class FrameGUI;
class GUIContext;
class JobKey;
class WindowedGUI;
}  // namespace tarvel::client

namespace tarvel::test {

// The real client with its main window, in this process and without daemons. The test's own waits run its event loop.
// One at a time. WindowTest has one for each test; benchmarks make their own.
class TestClient {
public:
    enum class Wait { FOR_SESSION, FOR_MAIN_WINDOW, NO };

    explicit TestClient(const std::filesystem::path& db_dir, Wait wait = Wait::FOR_SESSION);
    ~TestClient();  // exits without questions; an error popup that was not taken fails the test

    client::Controller& controller() { return *controller_; }
    client::GUIContext& context();
    client::FrameGUI& main_window();  // throws when it is not open
    bool HasEnded() const;            // its event loop is over

    // Waits until the database, the topics and the posted calls have nothing left to do. Work on a worker is not seen:
    // wait for its effect.
    void Settle();

    // Imports a file, or a new picture that differs for each seed, and returns its hash.
    Hash ImportFile(const std::filesystem::path& path);
    Hash ImportPicture(int seed, int width = 320, int height = 240);

    // The texts (JobKey::ToString) of the popups since the last call: those with a traceback, and all others.
    std::vector<std::string> TakeErrors();
    std::vector<std::string> TakePopups();

    std::string GetLog() const;  // all that the client has printed

private:
    std::unique_ptr<client::WindowedGUI> gui_;
    std::unique_ptr<client::Controller> controller_;
    struct Popups;
    std::shared_ptr<Popups> popups_;
    struct Log;
    std::shared_ptr<Log> log_;
};

}  // namespace tarvel::test
