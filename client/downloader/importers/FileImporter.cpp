#include "client/downloader/importers/FileImporter.h"

#include <filesystem>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/importers/SourceFiles.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/Importing.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

namespace {

bool LibraryHasRoomFor(const FileSeed& seed) {
    std::error_code error;
    const bool is_local = seed.GetType() == FILE_SEED_TYPE_HDD;
    const uintmax_t size = is_local ? std::filesystem::file_size(seed.GetData(), error) : 0;
    return GetImportContext().files.FindRoom(error ? 0 : size) != ClientFilesManager::Room::NOWHERE;
}

}  // namespace

std::atomic<int> FileImporter::WaitForRoom::count_ = 0;

FileImporter::WaitForRoom::WaitForRoom(const std::string& reason) {
    if (count_++ > 0) return;
    ShowText(
        fmt::format("The disk of your files is full or away. Imports and downloads go on by themselves once there is "
                    "room.\n\n{}",
                    reason));
}

FileImporter::FileImporter() : file_import_options_(GetImportOptions().GetDefaultFileImportOptions("loud")) {}

FileSeedCachePtr FileImporter::GetFileSeedCache() const {
    Lock lock(lock_);
    return file_seed_cache_;
}

FileImportOptionsPtr FileImporter::GetFileImportOptions() const {
    Lock lock(lock_);
    return file_import_options_;
}

void FileImporter::SetFileImportOptions(FileImportOptionsPtr options) {
    Lock lock(lock_);
    file_import_options_ = std::move(options);
}

bool FileImporter::FilesPaused() const {
    Lock lock(lock_);
    return files_paused_;
}

void FileImporter::PausePlayFiles() {
    Lock lock(lock_);
    files_paused_ = !files_paused_;
    files_job_.WakeRepeatingJob();
}

bool FileImporter::HasUnpausedFileWork() const {
    Lock lock(lock_);
    return !files_paused_ && file_seed_cache_->WorkToDo();
}

bool FileImporter::CanRetryFailed() const {
    return GetFileSeedCache()->GetFileSeedCount(STATUS_ERROR) > 0;
}

void FileImporter::RetryFailed() {
    GetFileSeedCache()->RetryFailures();
}

void FileImporter::PublishToPage(bool publish) {
    Lock lock(lock_);
    publish_to_page_ = publish;
}

void FileImporter::Repage(const Bytes& page_key) {
    Lock lock(lock_);
    page_key_ = page_key;
}

bool FileImporter::IsStarted() const {
    Lock lock(lock_);
    return started_;
}

std::vector<Hash> FileImporter::GetHashes() const {
    return GetFileSeedCache()->GetHashes();
}

std::vector<Hash> FileImporter::GetPresentedHashes() const {
    return GetFileSeedCache()->GetPresentedHashes(*GetFileImportOptions());
}

std::vector<Hash> FileImporter::GetNewHashes() const {
    FileImportOptions only_new;
    only_new.presentation = {.new_files = true, .inbox = false, .archive = false};
    return GetFileSeedCache()->GetPresentedHashes(only_new);
}

void FileImporter::StartFilesJob(const Bytes& page_key, bool publish_to_page, std::string thread_slot) {
    {
        Lock lock(lock_);
        page_key_ = page_key;
        publish_to_page_ = publish_to_page;
        started_ = true;
    }
    files_job_.Start(weak_from_this(), "REPEATINGWorkOnFiles", REPEATING_JOB_TYPICAL_PERIOD, std::move(thread_slot),
                     [this] { REPEATINGWorkOnFiles(); });
    GetImportContext().publisher.sub(topic::file_seed_cache_file_seeds_updated, weak_from_this(),
                                     [this](const Bytes& key, const FileSeeds&) {
                                         if (key == GetFileSeedCache()->GetFileSeedCacheKey())
                                             files_job_.WakeRepeatingJob();
                                     });
    WakeAfterPause(files_job_);
}

void FileImporter::WakeAfterPause(ImporterJob& job) {
    for (const Topic<>* topic : {&topic::notify_new_options, &topic::notify_page_unclosed}) {
        GetImportContext().publisher.sub(*topic, weak_from_this(), [&job] { job.WakeRepeatingJob(); });
    }
}

Bytes FileImporter::GetPageKey() const {
    Lock lock(lock_);
    return page_key_;
}

bool FileImporter::PassesGates(ImporterJob& job) {
    const Bytes page_key = GetPageKey();
    if (PageImporterShouldStopWorking(page_key)) {
        job.Cancel();
        return false;
    }
    return !GetImportContext().host.PageClosedButNotDestroyed(page_key);
}

bool FileImporter::IsPageOpen() const {
    const Bytes page_key = GetPageKey();
    return GetImportContext().host.PageAlive(page_key) && !GetImportContext().host.PageClosedButNotDestroyed(page_key);
}

void FileImporter::SetFileStatus(const std::string& text) {
    Lock lock(lock_);
    file_status_ = text;
}

bool FileImporter::MayWorkOnFiles() {
    return PassesGates(files_job_) && !FilesPaused() && !GetImportOptions().GetBoolean("pause_all_file_queues");
}

FileSeedPtr FileImporter::GetNextFile() {
    return MayWorkOnFiles() ? ChooseNextFile() : nullptr;
}

bool FileImporter::PutOffWithoutRoom(const FileSeed& seed) {
    no_room_.reset();
    if (LibraryHasRoomFor(seed)) return false;
    no_room_ = ReadErrorNote(seed.GetNote());
    no_room_->erase(0, no_room_->rfind('\n') + 1);  // the line before names temporary files
    GetFileSeedCache()->PutOffFileSeed(seed, seed.GetNote());
    return true;
}

void FileImporter::REPEATINGWorkOnFiles() {
    ScopeExit show_end([&] {
        if (!IsPageOpen() || !HasUnpausedFileWork()) wait_for_room_.reset();
        SetFileStatus(wait_for_room_ ? "waiting: the disk is full or away" : "");
    });
    if (FilesPaused()) no_room_.reset();  // so that the user can have the next file tried at once
    while (const FileSeedPtr seed = GetNextFile()) {
        if (no_room_ && !LibraryHasRoomFor(*seed)) {
            if (!wait_for_room_) wait_for_room_.emplace(*no_room_);
            return;
        }
        no_room_.reset();
        if (wait_for_room_) SetFileStatus({});
        wait_for_room_.reset();
        PrepareFile(*seed);
        GetImportContext().host.WaitUntilViewFree();
        if (GetNextFile() != seed) continue;  // the user has paused the page or changed its queue meanwhile
        ReportErrors([&] { DoFileUnit(*seed); });
    }
}

void FileImporter::DoFileUnit(FileSeed& seed) {
    {
        std::string status_before;
        {
            Lock lock(lock_);
            status_before = file_status_;
        }
        ScopeExit restore_status([&] { SetFileStatus(status_before); });
        WorkOnFile(seed);
    }
    std::optional<Bytes> page_key;
    {
        Lock lock(lock_);
        if (publish_to_page_) page_key = page_key_;
    }
    if (page_key && seed.ShouldPresent(*GetFileImportOptions())) seed.PresentToPage(*page_key);
}

}  // namespace tarvel::client
