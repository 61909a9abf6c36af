#include "client/media/results/MediaResultCache.h"

#include <algorithm>

#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace {

constexpr size_t REFRESH_CHUNK = 256;

// The database makes the changes to a service's mappings in a fixed order, whatever their order in the list. Records
// must do the same, or they show a tag that is not stored.
std::vector<const ContentUpdate*> GetInOrderOfDatabase(const std::vector<ContentUpdate>& updates) {
    static constexpr ContentUpdateAction order[] = {CONTENT_UPDATE_CLEAR_DELETE_RECORD,
                                                    CONTENT_UPDATE_ADD,
                                                    CONTENT_UPDATE_DELETE,
                                                    CONTENT_UPDATE_PEND,
                                                    CONTENT_UPDATE_RESCIND_PEND,
                                                    CONTENT_UPDATE_PETITION,
                                                    CONTENT_UPDATE_RESCIND_PETITION};
    std::vector<const ContentUpdate*> ordered;
    for (const ContentUpdate& update : updates) {
        if (update.GetDataType() != CONTENT_TYPE_MAPPINGS) ordered.push_back(&update);
    }
    for (ContentUpdateAction action : order) {
        for (const ContentUpdate& update : updates) {
            if (update.GetDataType() == CONTENT_TYPE_MAPPINGS && update.GetAction() == action)
                ordered.push_back(&update);
        }
    }
    return ordered;
}

}  // namespace

void MediaResultCache::Connect(TarvelDB& db, Publisher& publisher, Workers& workers) {
    if (was_connected_.exchange(true)) return;  // without the lock: a refresh may hold it, and wait for the caller
    {
        Lock lock(db_lock_);
        db_ = &db;
        publisher_ = &publisher;
        workers_ = &workers;
    }
    publisher.sub(topic::content_updates_data, weak_from_this(), &MediaResultCache::ProcessContentUpdates);
    publisher.sub(topic::service_updates_data, weak_from_this(), &MediaResultCache::ProcessServiceUpdates);
    publisher.sub(topic::notify_new_force_refresh_tags_data, weak_from_this(), &MediaResultCache::NewForceRefreshTags);
}

void MediaResultCache::Disconnect() {
    Lock lock(db_lock_);
    db_ = nullptr;
}

// ---- records

void MediaResultCache::AddMediaResults(const std::vector<MediaResultPtr>& media_results) {
    Lock lock(lock_);
    for (const MediaResultPtr& media_result : media_results) {
        media_results_[media_result->GetHashId()] = media_result;
        hash_ids_[media_result->GetHash()] = media_result->GetHashId();
    }
    if (media_results_.size() >= next_cleaning_) ClearOutDead();
}

void MediaResultCache::DropMediaResult(HashId hash_id) {
    Lock lock(lock_);
    media_results_.erase(hash_id);
}

std::pair<std::vector<MediaResultPtr>, std::vector<HashId>> MediaResultCache::GetMediaResultsAndMissing(
    const std::vector<HashId>& hash_ids) {
    std::pair<std::vector<MediaResultPtr>, std::vector<HashId>> result;
    Lock lock(lock_);
    for (HashId hash_id : hash_ids) {
        auto found = media_results_.find(hash_id);
        MediaResultPtr media_result = found == media_results_.end() ? nullptr : found->second.lock();
        if (media_result) {
            result.first.push_back(std::move(media_result));
        } else {
            result.second.push_back(hash_id);
        }
    }
    return result;
}

size_t MediaResultCache::GetSize() {
    Lock lock(lock_);
    return media_results_.size();
}

std::vector<MediaResultPtr> MediaResultCache::GetAll() {
    std::vector<MediaResultPtr> all;
    for (const auto& [hash_id, weak] : media_results_) {
        if (MediaResultPtr media_result = weak.lock()) all.push_back(std::move(media_result));
    }
    return all;
}

// At double the size that the last cleaning left, so that adding stays cheap however many there are.
void MediaResultCache::ClearOutDead() {
    std::erase_if(media_results_, [](const auto& entry) { return entry.second.expired(); });
    std::erase_if(hash_ids_, [&](const auto& entry) REQUIRES(lock_) { return !media_results_.contains(entry.second); });
    next_cleaning_ = std::max<size_t>(1024, media_results_.size() * 2);
}

// ---- changes

void MediaResultCache::ProcessContentUpdates(const ContentUpdatesPtr& updates) {
    Lock lock(lock_);
    for (const auto& [service_key, service_updates] : *updates) {
        for (const ContentUpdate* update : GetInOrderOfDatabase(service_updates)) {
            for (const Hash& hash : update->GetHashes()) {
                auto hash_id = hash_ids_.find(hash);
                if (hash_id == hash_ids_.end()) continue;
                auto found = media_results_.find(hash_id->second);
                MediaResultPtr media_result = found == media_results_.end() ? nullptr : found->second.lock();
                // The id of a job that failed may have gone to another file.
                if (!media_result || media_result->GetHash() != hash) continue;
                media_result->ProcessContentUpdate(service_key, *update);
            }
        }
    }
}

void MediaResultCache::ProcessServiceUpdates(const ServiceUpdatesPtr& updates) {
    Lock lock(lock_);
    for (const auto& [service_key, service_updates] : *updates) {
        for (const ServiceUpdate& update : service_updates) {
            if (update.action != SERVICE_UPDATE_DELETE_PENDING && update.action != SERVICE_UPDATE_RESET) continue;
            for (const MediaResultPtr& media_result : GetAll()) {
                update.action == SERVICE_UPDATE_RESET ? media_result->ResetService(service_key)
                                                      : media_result->DeletePending(service_key);
            }
        }
    }
}

void MediaResultCache::NewForceRefreshTags() {
    workers_->CallToThread("refresh tags of files", [self = shared_from_this()] { self->RefreshTags(); });
}

void MediaResultCache::RefreshTags() {
    std::vector<HashId> hash_ids;
    {
        Lock lock(lock_);
        for (const MediaResultPtr& media_result : GetAll()) hash_ids.push_back(media_result->GetHashId());
    }
    while (!hash_ids.empty()) {
        CheckIfThreadShuttingDown();
        std::vector<HashId> chunk(hash_ids.end() - static_cast<ptrdiff_t>(std::min(REFRESH_CHUNK, hash_ids.size())),
                                  hash_ids.end());
        hash_ids.resize(hash_ids.size() - chunk.size());
        std::map<MediaResultPtr, TagsManager::Ptr> before;
        for (const MediaResultPtr& media_result : GetMediaResultsAndMissing(chunk).first) {
            before[media_result] = media_result->GetTagsManager();
        }
        std::map<HashId, TagsManager::Ptr> tags;
        {
            Lock lock(db_lock_);
            if (!db_) return;
            tags = db_->Read(action::force_refresh_tags_managers, chunk);
        }
        Lock lock(lock_);
        for (const auto& [media_result, old_tags] : before) {
            auto found = tags.find(media_result->GetHashId());
            if (found == tags.end()) continue;
            if (media_result->GetTagsManager() == old_tags) {
                media_result->SetTagsManager(found->second);
            } else {
                hash_ids.push_back(media_result->GetHashId());  // edited meanwhile, perhaps later than it was read
            }
        }
    }
    publisher_->pub(topic::notify_new_force_refresh_tags_gui);
}

}  // namespace tarvel::client
