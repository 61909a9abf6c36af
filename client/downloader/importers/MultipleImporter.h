#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "client/downloader/importers/NetworkImporter.h"
#include "client/downloader/importers/PageImporter.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

// Base of the page models that hold a list of importers: it sums up their queues and keeps the page's name current.
//
// It must be owned by a shared_ptr. Thread-safe. It calls its importers while holding its lock; they never call it.
class MultipleImporter : public PageImporter, public std::enable_shared_from_this<MultipleImporter> {
public:
    FileSeedCacheStatus GetTotalStatus() const;
    std::pair<int64_t, int64_t> GetValueRange() const override;  // finished importers do not count
    bool CurrentlyWorking() const override;

    // The options of importers that are added later.
    FileImportOptionsPtr GetFileImportOptions() const;
    void SetFileImportOptions(FileImportOptionsPtr options);
    TagImportOptionsPtr GetTagImportOptions() const;
    void SetTagImportOptions(TagImportOptionsPtr options);

    void REPEATINGWorkOnImporters();  // one run of the status job

protected:
    MultipleImporter();

    template <class Importer>
    void StartImporters(const Bytes& page_key) {
        Lock lock(lock_);
        StartStatusJob(page_key);
        for (const auto& importer : GetImporters<Importer>()) importer->Start(page_key, importer == highlighted_);
    }
    void AddImporter(std::shared_ptr<NetworkImporter> importer) REQUIRES(lock_);
    void RemoveImporter(const Bytes& key) REQUIRES(lock_);  // its jobs end after their current unit of work
    double GetLastTimeImportersChanged() const;             // on the precise clock

    template <class Importer>
    std::vector<std::shared_ptr<Importer>> GetImporters() const REQUIRES(lock_) {
        std::vector<std::shared_ptr<Importer>> importers;
        for (const auto& importer : importers_) importers.push_back(std::static_pointer_cast<Importer>(importer));
        return importers;
    }

    // The highlighted importer presents its files to the page. Null stands for none. The caller turns off the
    // publishing of the previous one.
    template <class Importer>
    std::shared_ptr<Importer> GetHighlighted() const {
        Lock lock(lock_);
        return std::static_pointer_cast<Importer>(highlighted_);
    }
    void SetHighlighted(std::shared_ptr<NetworkImporter> importer);

    // The importers under that name, and the key of the highlighted one.
    JsonMap DescribeImporters(const char* list_name, bool simple) const;

    mutable Mutex lock_;
    std::optional<Bytes> page_key_ GUARDED_BY(lock_);  // once started
    std::vector<std::shared_ptr<NetworkImporter>> importers_ GUARDED_BY(lock_);
    std::shared_ptr<NetworkImporter> highlighted_ GUARDED_BY(lock_);  // one of importers_, or null
    FileImportOptionsPtr file_import_options_ GUARDED_BY(lock_);
    TagImportOptionsPtr tag_import_options_ GUARDED_BY(lock_) = MakeDefaultKindTagImportOptions();

private:
    void StartStatusJob(const Bytes& page_key) REQUIRES(lock_);
    std::vector<FileSeedCachePtr> GetFileSeedCaches() const;

    ImporterJob status_job_;
    double last_time_importers_changed_ GUARDED_BY(lock_);
    std::pair<int64_t, int64_t> last_published_value_range_ GUARDED_BY(lock_);
    double next_value_check_time_ GUARDED_BY(lock_) = LONG_AGO;  // an uptime
};

}  // namespace tarvel::client
