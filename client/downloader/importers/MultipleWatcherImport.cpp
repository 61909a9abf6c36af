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

void MultipleWatcherImport::Start(const Bytes& page_key) {
    Lock lock(lock_);
    StartStatusJob(page_key);
    for (const WatcherImportPtr& watcher : GetImporters<WatcherImport>()) {
        watcher->Start(page_key, watcher->GetURL() == highlighted_url_);
    }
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
    if (highlighted_url_ && !FindWatcher(*highlighted_url_)) highlighted_url_.reset();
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

WatcherImportPtr MultipleWatcherImport::GetHighlightedWatcher() const {
    Lock lock(lock_);
    return highlighted_url_ ? FindWatcher(*highlighted_url_) : nullptr;
}

void MultipleWatcherImport::SetHighlightedWatcher(const WatcherImportPtr& watcher) {
    Lock lock(lock_);
    highlighted_url_ = watcher ? std::optional(watcher->GetURL()) : std::nullopt;
    if (watcher) watcher->PublishToPage(true);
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

JsonMap MultipleWatcherImport::GetAPIInfoDict(bool simple) const {
    JsonMap info;
    JsonList& watchers = info["watcher_imports"].emplace_array();
    for (const WatcherImportPtr& watcher : GetWatchers()) watchers.push_back(watcher->GetAPIInfoDict(simple));
    WatcherImportPtr highlighted = GetHighlightedWatcher();
    info["highlight"] = highlighted ? ToJson(highlighted->GetKey()) : JsonValue();
    return info;
}

JsonValue MultipleWatcherImport::GetSerialisableInfo() const {
    JsonValue watchers = ToStoredFields(SERIALISABLE_TYPE_LIST, 1, GetWatchers());
    Lock lock(lock_);
    return ToStoredFields(std::move(watchers), highlighted_url_, checker_options_, file_import_options_,
                          tag_import_options_);
}

void MultipleWatcherImport::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    JsonValue watchers;
    Lock lock(lock_);
    ReadJsonList(info, watchers, highlighted_url_, checker_options_, file_import_options_, tag_import_options_);
    for (WatcherImportPtr& watcher : FromSerialisableListTuple<WatcherImportPtr>(watchers)) AddImporter(watcher);
}

// Version 1 was only the list of watchers.
std::pair<int, JsonValue> MultipleWatcherImport::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return SerialisableBase::UpdateSerialisableInfo(version, {});
    const Options defaults = GetOptions();
    return {2, ToStoredFields(std::move(old_info), std::nullopt, defaults.checker_options, defaults.file_import_options,
                              defaults.tag_import_options)};
}

}  // namespace tarvel::client
