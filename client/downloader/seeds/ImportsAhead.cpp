#include "client/downloader/seeds/ImportsAhead.h"

#include <algorithm>
#include <filesystem>

#include "client/downloader/seeds/FileSeed.h"
#include "client/media/store/FileImportJob.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/TemporaryFiles.h"
#include "foundation/runtime/threads/JobSchedulers.h"

namespace tarvel::client {

namespace {

constexpr uintmax_t MAX_SIZE = 64 << 20;  // larger files wait for their turn, as the disk may not have room for several

}  // namespace

// A file from when a worker is asked to prepare it until it is stored or forgotten.
struct ImportsAhead::Item {
    Item(ThreadSlots& slots, std::filesystem::path path, FileImportOptionsPtr options)
        : slots(slots),
          has_slot(slots.AcquireThreadSlot(SLOT_TYPE)),
          path(std::move(path)),
          options(std::move(options)) {}
    ~Item() {
        WaitForWorker();
        if (has_slot) slots.ReleaseThreadSlot(SLOT_TYPE);
    }

    // At a shutdown the worker's call ends early or is dropped, so this needs no other way out.
    void WaitForWorker() {
        while (!done.Wait(60)) {
        }
    }

    void Prepare(const std::optional<std::vector<Mime>>& limited_mimes) {
        if (std::filesystem::file_size(path) > MAX_SIZE) return;
        if (limited_mimes && std::ranges::count(*limited_mimes, GetMime(path)) == 0) return;
        source_stamp.emplace(path);
        copy = GetImportContext().files.MakeTemporaryCopy(path);
        job.emplace(GetImportContext().GetFileImportTools(), copy->path(), options).Prepare();
        is_prepared = true;
    }

    ThreadSlots& slots;
    const bool has_slot;
    const std::filesystem::path path;
    const FileImportOptionsPtr options;

    Event done;                             // the worker uses the fields below until then
    std::optional<FileStamp> source_stamp;  // taken before the file was copied
    std::optional<TemporaryFile> copy;
    std::optional<FileImportJob> job;
    bool is_prepared = false;
};

ImportsAhead::ImportsAhead() = default;
ImportsAhead::~ImportsAhead() = default;

void ImportsAhead::Forget() {
    items_.clear();
}

void ImportsAhead::Prepare(const FileSeeds& next, const FileImportOptionsPtr& options,
                           const std::optional<std::vector<Mime>>& limited_mimes) {
    decltype(items_) items;
    for (const FileSeedPtr& seed : next) {
        if (seed->GetStatus() != STATUS_UNKNOWN) continue;
        const std::string path = seed->GetData();
        if (auto known = items_.extract(path)) {
            items.insert(std::move(known));
            continue;
        }
        JobSchedulers& schedulers = GetImportContext().schedulers;
        auto item = std::make_unique<Item>(schedulers.slots(), path, options);
        // Lent to the call, and given back when that has run or, at shutdown, is dropped.
        const std::shared_ptr<Item> lent(item.get(), [](Item* returned) { returned->done.Set(); });
        if (!item->has_slot) break;
        schedulers.GetAppropriateJobScheduler(0)->workers().CallToThread("prepare import", [lent, limited_mimes] {
            try {
                lent->Prepare(limited_mimes);
            } catch (const ShutdownException&) {
                throw;
            } catch (const std::exception&) {
                // The importer will meet the error in the file's turn.
            }
        });
        items.emplace(path, std::move(item));
    }
    items_ = std::move(items);
}

void ImportsAhead::WaitFor(const std::string& path) const {
    if (const auto found = items_.find(path); found != items_.end()) found->second->WaitForWorker();
}

std::optional<ImportFileStatus> ImportsAhead::Import(const std::string& path, const FileImportOptionsPtr& options) {
    const auto found = items_.extract(path);
    if (!found) return std::nullopt;
    Item& item = *found.mapped();
    item.WaitForWorker();
    if (!item.is_prepared || item.options != options || item.source_stamp != FileStamp(path)) return std::nullopt;
    return item.job->DoWork();
}

}  // namespace tarvel::client
