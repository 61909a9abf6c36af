#include "tests/support/gui/TestClient.h"

#include <iostream>
#include <random>

#include <gmock/gmock.h>
#include <wx/image.h>

#include "client/controller/Boot.h"
#include "client/controller/Controller.h"
#include "client/core/jobs/JobKey.h"
#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/WindowedGUI.h"
#include "client/media/store/FileImportJob.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/system/Paths.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/gui/Dialogs.h"
#include "tests/support/gui/Toolkit.h"

namespace tarvel::test {

using namespace client;

struct TestClient::Popups {
    void Add(const JobKeyPtr& job_key) {
        Lock guard(lock);
        (job_key->HasVariable(popup_traceback) ? errors : others).push_back(job_key);
    }
    std::vector<std::string> Take(bool take_errors) {
        Lock guard(lock);
        std::vector<std::string> texts;
        for (const JobKeyPtr& job_key : std::exchange(take_errors ? errors : others, {})) {
            texts.push_back(job_key->ToString());
        }
        return texts;
    }

    Mutex lock;  // at the very end, topics are delivered by the thread that publishes them
    std::vector<JobKeyPtr> errors GUARDED_BY(lock);
    std::vector<JobKeyPtr> others GUARDED_BY(lock);
};

// Keeps what the client prints, which is shown only when the test fails.
struct TestClient::Log : PrintTarget {
    void write(std::string_view lines) override {
        Lock guard(lock);
        text += lines;
    }
    void flush() override {}

    Mutex lock;
    std::string text GUARDED_BY(lock);
};

TestClient::TestClient(const std::filesystem::path& db_dir, Wait wait)
    : popups_(std::make_shared<Popups>()), log_(std::make_shared<Log>()) {
    SetPrintTarget(log_);
    StartToolkit();
    StartWatchingDialogs();
    RegisterClientObjects();
    TG::db_synchronous_override = 0;
    TG::no_daemons = true;
    SetDatabaseFolder(db_dir);
    gui_ = std::make_unique<WindowedGUI>();
    controller_ = std::make_unique<Controller>(db_dir, *gui_);
    controller_->publisher().sub(client::topic::message, std::weak_ptr(popups_), &Popups::Add);
    controller_->BeginRun();
    if (wait == Wait::NO) return;

    auto is_ready = [&] {
        return HasEnded() ||
               (controller_->IsBooted() && (wait == Wait::FOR_MAIN_WINDOW || main_window().IsSessionLoaded()));
    };
    EXPECT_TRUE(WaitFor(is_ready, 120) && !HasEnded()) << "The client did not start.";
    if (wait != Wait::FOR_SESSION || HasEnded()) return;
    Settle();
    // The greeting of a new library would cover a corner of every screenshot.
    Lock lock(popups_->lock);
    for (const JobKeyPtr& job_key : std::exchange(popups_->others, {})) {
        if (controller_->IsFirstStart()) {
            job_key->Delete();
        } else {
            popups_->others.push_back(job_key);
        }
    }
}

TestClient::~TestClient() {
    if (gui_->GetMainWindow()) {
        Settle();  // so that the last errors arrive
        TG::emergency_exit = true;
    }
    if (!HasEnded()) controller_->Close();
    EXPECT_TRUE(WaitFor([&] { return HasEnded(); }, 120)) << "The client did not end.";
    CloseAboutWindow();  // it outlives the main window, and would cover the questions of the next client
    controller_->FinishRun();
    controller_.reset();
    gui_.reset();
    TG::restart = false;
    EXPECT_THAT(TakeErrors(), testing::IsEmpty()) << "These error popups were not expected.";
    StopWatchingDialogs();
    SetPrintTarget(nullptr);
    if (testing::Test::HasFailure()) std::cout << "The client's log:\n" << GetLog();
}

std::string TestClient::GetLog() const {
    Lock lock(log_->lock);
    return log_->text;
}

GUIContext& TestClient::context() {
    return GUIContext::Current();
}

FrameGUI& TestClient::main_window() {
    if (!gui_->GetMainWindow()) throw std::runtime_error("The main window is not open.");
    return *gui_->GetMainWindow();
}

bool TestClient::HasEnded() const {
    return gui_->HasEnded();
}

void TestClient::Settle() {
    // Each of the three may give the others more to do, so they must be idle twice in a row.
    auto is_idle = [this] {
        return !controller_->CurrentlyPubSubbing() && controller_->db().JobsQueueEmpty() &&
               !controller_->DBCurrentlyDoingJob();
    };
    for (int idle_rounds = 0, round = 0; idle_rounds < 2 && round < 100; ++round) {
        idle_rounds = is_idle() ? idle_rounds + 1 : 0;
        ASSERT_TRUE(WaitFor(is_idle)) << "The client does not come to rest.";
        RunPostedCalls();
    }
}

Hash TestClient::ImportFile(const std::filesystem::path& path) {
    TemporaryFolder folder;
    std::filesystem::copy_file(path, folder / "file");
    FileImportJob job({controller_->db(), controller_->client_files_manager(), controller_->new_options(),
                       controller_->legacy_options()},
                      folder / "file");
    job.DoWork();
    return job.GetHash();
}

Hash TestClient::ImportPicture(int seed, int width, int height) {
    std::mt19937 random(seed);
    wxImage image(width, height);
    for (int i = 0; i < 6; ++i) {
        wxRect rect(image.GetSize());
        if (i > 0) rect = wxRect(random() % width, random() % height, width / 2, height / 2).Intersect(rect);
        if (!rect.IsEmpty()) image.SetRGB(rect, random() % 256, random() % 256, random() % 256);
    }
    TemporaryFolder folder;
    image.SaveFile((folder / "picture.png").string(), wxBITMAP_TYPE_PNG);
    return ImportFile(folder / "picture.png");
}

std::vector<std::string> TestClient::TakeErrors() {
    return popups_->Take(true);
}

std::vector<std::string> TestClient::TakePopups() {
    return popups_->Take(false);
}

}  // namespace tarvel::test
