#include "client/downloader/importers/MultipleImporter.h"

#include "client/core/options/ClientOptions.h"
#include "client/downloader/seeds/Importing.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

// Seconds.
constexpr double STATUS_JOB_PERIOD = 2;
constexpr double VALUE_CHECK_PERIOD = 5;

}  // namespace

MultipleImporter::MultipleImporter()
    : file_import_options_(GetImportOptions().GetDefaultFileImportOptions("loud")),
      last_time_importers_changed_(GetNowPrecise()) {}

std::vector<FileSeedCachePtr> MultipleImporter::GetFileSeedCaches() const {
    Lock lock(lock_);
    std::vector<FileSeedCachePtr> caches;
    for (const auto& importer : importers_) caches.push_back(importer->GetFileSeedCache());
    return caches;
}

FileSeedCacheStatus MultipleImporter::GetTotalStatus() const {
    return GenerateFileSeedCachesStatus(GetFileSeedCaches());
}

std::pair<int64_t, int64_t> MultipleImporter::GetValueRange() const {
    std::pair<int64_t, int64_t> sum;
    for (const FileSeedCachePtr& cache : GetFileSeedCaches()) {
        auto [value, range] = cache->GetValueRange();
        if (value != range) sum = {sum.first + value, sum.second + range};
    }
    return sum;
}

bool MultipleImporter::CurrentlyWorking() const {
    Lock lock(lock_);
    return std::ranges::any_of(importers_, &FileImporter::HasUnpausedFileWork);
}

FileImportOptionsPtr MultipleImporter::GetFileImportOptions() const {
    Lock lock(lock_);
    return file_import_options_;
}

void MultipleImporter::SetFileImportOptions(FileImportOptionsPtr options) {
    Lock lock(lock_);
    file_import_options_ = std::move(options);
}

TagImportOptionsPtr MultipleImporter::GetTagImportOptions() const {
    Lock lock(lock_);
    return tag_import_options_;
}

void MultipleImporter::SetTagImportOptions(TagImportOptionsPtr options) {
    Lock lock(lock_);
    tag_import_options_ = std::move(options);
}

void MultipleImporter::StartStatusJob(const Bytes& page_key) {
    page_key_ = page_key;
    status_job_.Start(weak_from_this(), "REPEATINGWorkOnImporters", STATUS_JOB_PERIOD, {},
                      [this] { REPEATINGWorkOnImporters(); });
}

void MultipleImporter::AddImporter(std::shared_ptr<NetworkImporter> importer) {
    importer->PublishToPage(false);
    if (page_key_) importer->Repage(*page_key_);
    importers_.push_back(std::move(importer));
    last_time_importers_changed_ = GetNowPrecise();
    status_job_.WakeRepeatingJob();
}

void MultipleImporter::RemoveImporter(const Bytes& key) {
    auto found = std::ranges::find(importers_, key, &NetworkImporter::GetKey);
    if (found == importers_.end()) return;
    (*found)->PublishToPage(false);
    (*found)->Repage(Bytes("dead page key"));
    if (highlighted_ == *found) highlighted_.reset();
    importers_.erase(found);
    last_time_importers_changed_ = GetNowPrecise();
}

void MultipleImporter::SetHighlighted(std::shared_ptr<NetworkImporter> importer) {
    Lock lock(lock_);
    highlighted_ = std::move(importer);
    if (highlighted_) highlighted_->PublishToPage(true);
}

JsonMap MultipleImporter::DescribeImporters(const char* list_name, bool simple) const {
    std::vector<std::shared_ptr<NetworkImporter>> importers;
    JsonMap info;
    {
        Lock lock(lock_);
        importers = importers_;
        info["highlight"] = highlighted_ ? ToJson(highlighted_->GetKey()) : JsonValue();
    }
    JsonList& list = info[list_name].emplace_array();
    for (const auto& importer : importers) list.push_back(importer->GetAPIInfoDict(simple));
    return info;
}

double MultipleImporter::GetLastTimeImportersChanged() const {
    Lock lock(lock_);
    return last_time_importers_changed_;
}

void MultipleImporter::REPEATINGWorkOnImporters() {
    Bytes page_key;
    {
        Lock lock(lock_);
        if (!page_key_) return;
        page_key = *page_key_;
    }
    if (PageImporterShouldStopWorking(page_key)) return status_job_.Cancel();

    const std::pair<int64_t, int64_t> value_range = GetValueRange();
    {
        Lock lock(lock_);
        if (GetUptime() <= next_value_check_time_) return;
        next_value_check_time_ = GetUptime() + VALUE_CHECK_PERIOD;
        if (std::exchange(last_published_value_range_, value_range) == value_range) return;
    }
    GetImportContext().publisher.pub(topic::refresh_page_name, page_key);
}

}  // namespace tarvel::client
