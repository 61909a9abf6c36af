#include "client/downloader/importers/MultipleWatcherImport.h"

#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

MultipleWatcherImport::MultipleWatcherImport(const std::optional<std::string>& url)
    : checker_options_(GetImportOptions().GetDefaultWatcherCheckerOptions()) {
    if (url) AddURL(*url);
}

WatcherImportPtr MultipleWatcherImport::FindWatcher(const std::string& url) const {
    for (const WatcherImportPtr& watcher : GetImporters<WatcherImport>()) {
        if (watcher->GetURL() == url) return watcher;
    }
    return nullptr;
}

WatcherImportPtr MultipleWatcherImport::AddURL(const std::string& url, const ServiceKeysToTags& service_keys_to_tags) {
    if (url.empty()) return nullptr;
    auto watcher = std::make_shared<WatcherImport>();
    watcher->SetURL(url);

    Lock lock(lock_);
    if (WatcherImportPtr existing = FindWatcher(watcher->GetURL())) {
        existing->ReviveIfDead();
        notices_[existing->GetKey()] = {"already watching", GetNow()};
        return nullptr;
    }
    watcher->SetFixedServiceKeysToTags(service_keys_to_tags);
    watcher->SetCheckerOptions(checker_options_);
    watcher->SetFileImportOptions(file_import_options_);
    watcher->SetTagImportOptions(tag_import_options_);
    DoAddWatcher(watcher);
    return watcher;
}

void MultipleWatcherImport::AddWatcher(const WatcherImportPtr& watcher) {
    Lock lock(lock_);
    DoAddWatcher(watcher);
}

void MultipleWatcherImport::DoAddWatcher(const WatcherImportPtr& watcher) {
    if (page_key_ && !watcher->IsStarted()) watcher->Start(*page_key_, false);
    AddImporter(watcher);
    notices_[watcher->GetKey()] = {"just added", GetNow()};
}

void MultipleWatcherImport::RemoveWatcher(const Bytes& watcher_key) {
    Lock lock(lock_);
    RemoveImporter(watcher_key);
    notices_.erase(watcher_key);
}

std::vector<WatcherImportPtr> MultipleWatcherImport::GetWatchers() const {
    Lock lock(lock_);
    return GetImporters<WatcherImport>();
}

int64_t MultipleWatcherImport::GetNumWatchers() const {
    Lock lock(lock_);
    return std::ssize(importers_);
}

int64_t MultipleWatcherImport::GetNumDead() const {
    return std::ranges::count_if(GetWatchers(), &WatcherImport::IsDead);
}

std::string MultipleWatcherImport::GetWatcherSimpleStatus(const WatcherImport& watcher) const {
    Lock lock(lock_);
    auto notice = notices_.find(watcher.GetKey());
    if (notice != notices_.end() && !TimeHasPassed(notice->second.time + ADDED_TIMESTAMP_DURATION)) {
        return notice->second.text;
    }
    return watcher.GetSimpleStatus();
}

MultipleWatcherImport::Options MultipleWatcherImport::GetOptions() const {
    Lock lock(lock_);
    return {checker_options_, file_import_options_, tag_import_options_};
}

void MultipleWatcherImport::SetOptions(Options options) {
    Lock lock(lock_);
    checker_options_ = std::move(options.checker_options);
    file_import_options_ = std::move(options.file_import_options);
    tag_import_options_ = std::move(options.tag_import_options);
}

JsonValue MultipleWatcherImport::GetSerialisableInfo() const {
    JsonValue watchers = ToStoredFields(SERIALISABLE_TYPE_LIST, 1, GetWatchers());
    const WatcherImportPtr highlighted = GetHighlightedWatcher();
    const auto highlighted_url = highlighted ? std::optional(highlighted->GetURL()) : std::nullopt;
    Lock lock(lock_);
    return ToStoredFields(std::move(watchers), highlighted_url, checker_options_, file_import_options_,
                          tag_import_options_);
}

void MultipleWatcherImport::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::optional<std::string> highlighted_url;
    JsonValue watchers;
    Lock lock(lock_);
    ReadJsonList(info, watchers, highlighted_url, checker_options_, file_import_options_, tag_import_options_);
    for (WatcherImportPtr& watcher : FromSerialisableListTuple<WatcherImportPtr>(watchers)) AddImporter(watcher);
    if (highlighted_url) highlighted_ = FindWatcher(*highlighted_url);
}

// Version 1 was only the list of watchers.
std::pair<int, JsonValue> MultipleWatcherImport::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return SerialisableBase::UpdateSerialisableInfo(version, {});
    const Options defaults = GetOptions();
    return {2, ToStoredFields(std::move(old_info), std::nullopt, defaults.checker_options, defaults.file_import_options,
                              defaults.tag_import_options)};
}

}  // namespace tarvel::client
