#include "tests/support/controller/HeadlessClient.h"

#include <thread>

#include "client/controller/Boot.h"
#include "client/controller/Controller.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/media/store/FileImportJob.h"
#include "foundation/base/Clock.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/system/FileCopies.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/controller/HeadlessGUI.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::test {

void RunHeadlessClient(const std::filesystem::path& db_dir, const std::function<void(client::Controller&)>& code) {
    TG::db_synchronous_override = 0;  // nobody pulls the plug here
    TG::no_daemons = true;
    ScopeExit restore([] { TG::no_daemons = false; });
    client::RegisterClientObjects();

    client::HeadlessGUI gui;
    client::Controller controller(db_dir, gui);
    std::atomic<bool> ended = false;
    std::exception_ptr error;
    std::thread user([&] {
        while (!controller.IsBooted() && !ended) Sleep(0.001);
        if (ended) return;
        try {
            code(controller);
        } catch (...) {
            error = std::current_exception();
        }
        controller.gui_thread().Post([&] { controller.Close(); });
    });
    const bool succeeded = controller.Run();
    controller.JoinThreads();
    ended = true;
    user.join();
    if (error) std::rethrow_exception(error);
    if (!succeeded) throw std::runtime_error("The client did not start or end as it should!");
}

Hash ImportTestPicture(int seed) {
    const Bytes picture(MakeTestPicture(seed));
    TemporaryFolder folder;
    WriteFile(folder.path() / "picture", picture, OnDisk::LATER);
    client::FileImportJob(client::GetImportContext().GetFileImportTools(), folder.path() / "picture",
                          std::make_shared<client::FileImportOptions>())
        .DoWork();
    return GetSHA256(picture);
}

}  // namespace tarvel::test
