#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "client/media/store/ClientFilesManager.h"
#include "client/media/store/FileImportJob.h"
#include "tests/support/TestClock.h"
#include "tests/support/WaitFor.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {

// The bytes of a JPEG; different for each number.
Bytes MakeJpeg(int number, int width = 200, int height = 100);

// Time stands still from before the database's threads run: two hours from now, so that new files are no longer new.
class StoppedClock {
protected:
    StoppedClock();
    test::TestClock clock_;
};

// A real database with a real file store, in a temporary folder.
class FileStore : private StoppedClock, public ClientDatabase {
protected:
    FileStore();
    ~FileStore() override;

    void OpenStore();  // as at a start of the client

    std::filesystem::path WriteTemp(const Bytes& content);
    ImportFileStatus Import(const Bytes& content, const FileImportOptions& options = {});
    MediaResultPtr GetMedia(const Hash& hash) { return db_->Read(action::media_results, {hash}, true).at(0); }
    std::vector<std::filesystem::path> ListStore(char kind = 'f') const;  // all files
    void DeleteForGood(const Hash& hash);

    // Lets time pass until the condition holds, or gives up.
    template <class Condition>
    bool PassTimeUntil(const Condition& condition) {
        return test::WaitFor([&] {
            clock_.Advance(1);
            return condition();
        });
    }
    using StoppedClock::clock_;

    struct Client : RunningClient {
        std::shared_ptr<ClientFilesManager> files;
        bool IsFileMissing(const Hash& hash, Mime mime) override {
            return files && files->LocklessIsFileMissing(hash, mime);
        }
        void SyncNewFiles() override {
            if (files) files->SyncNewFiles();
        }
        void DeletePhysicalFiles(std::vector<Hash> file_hashes, std::vector<Hash> thumbnails) override {
            if (files) files->DeletePhysicalFiles(std::move(file_hashes), std::move(thumbnails));
        }
        std::atomic<int> num_user_actions = 0;
        void ResetIdleTimer() override { ++num_user_actions; }
    } store_client_;
    struct Host : FileStoreHost {
        std::vector<std::string> messages;
        std::atomic<bool> idle = true;
        std::atomic<int> num_questions = 0;  // whether it is idle
        void ShowMessageAndWait(const std::string& title, const std::string& text) override {
            messages.push_back(title + "\n" + text);
        }
        bool CurrentlyIdle() override {
            ++num_questions;
            return idle;
        }
    } host_;
    ClientOptions options_;
    LegacyOptionsSnapshot legacy_options_{std::make_shared<LegacyOptions>()};
    std::shared_ptr<ClientFilesManager>& files_ = store_client_.files;
    std::filesystem::path location_ = folder_ / "client_files";
};

}  // namespace tarvel::client
