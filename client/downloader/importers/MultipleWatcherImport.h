#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/importers/MultipleImporter.h"
#include "client/downloader/importers/WatcherImport.h"

namespace tarvel::client {

// The model of a watcher page: one WatcherImport for each thread. Thread-safe like MultipleImporter.
class MultipleWatcherImport : public Serialisable<MultipleWatcherImport, SERIALISABLE_TYPE_MULTIPLE_WATCHER_IMPORT, 2>,
                              public MultipleImporter {
public:
    static constexpr int64_t ADDED_TIMESTAMP_DURATION = 15;  // seconds

    // For watchers that are added later.
    struct Options {
        CheckerOptionsPtr checker_options;
        FileImportOptionsPtr file_import_options;
        TagImportOptionsPtr tag_import_options;
    };

    explicit MultipleWatcherImport(const std::optional<std::string>& url = std::nullopt);

    void Start(const Bytes& page_key) override { StartImporters<WatcherImport>(page_key); }

    // Returns null for an empty URL and for one that is watched already. Throws URLClassException for one without
    // scheme or host.
    WatcherImportPtr AddURL(const std::string& url, const ServiceKeysToTags& service_keys_to_tags = {});
    void AddWatcher(const WatcherImportPtr& watcher);
    void RemoveWatcher(const Bytes& watcher_key);
    std::vector<WatcherImportPtr> GetWatchers() const;
    int64_t GetNumWatchers() const;
    int64_t GetNumDead() const;
    double GetLastTimeWatchersChanged() const { return GetLastTimeImportersChanged(); }

    WatcherImportPtr GetHighlightedWatcher() const { return GetHighlighted<WatcherImport>(); }
    void SetHighlightedWatcher(const WatcherImportPtr& watcher) { SetHighlighted(watcher); }

    // "just added" or "already watching" for a while after AddURL, otherwise the watcher's own.
    std::string GetWatcherSimpleStatus(const WatcherImport& watcher) const;

    Options GetOptions() const;
    void SetOptions(Options options);

    JsonMap GetAPIInfoDict(bool simple) const override { return DescribeImporters("watcher_imports", simple); }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    struct Notice {
        const char* text;
        int64_t time;
    };

    WatcherImportPtr FindWatcher(const std::string& url) const REQUIRES(lock_);
    void DoAddWatcher(const WatcherImportPtr& watcher) REQUIRES(lock_);

    CheckerOptionsPtr checker_options_ GUARDED_BY(lock_);
    std::map<Bytes, Notice> notices_ GUARDED_BY(lock_);  // by watcher key
};

}  // namespace tarvel::client
