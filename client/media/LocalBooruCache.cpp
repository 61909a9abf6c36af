#include "client/media/LocalBooruCache.h"

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/services/ServicesManager.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/SerialQueue.h"

namespace tarvel::client {

namespace {

MediaResultPtr FindFile(const LocalBooruCache::Share& share, const Hash& hash) {
    auto found = share.hashes_to_media_results.find(hash);
    if (found == share.hashes_to_media_results.end()) throw NotFoundException("That file was not found in that share.");
    return found->second;
}

}  // namespace

void LocalBooruCache::Start(SerialQueue* queue) {
    publisher_.sub(topic::refresh_local_booru_shares, weak_from_this(),
                   [this, queue] { QueueOrRun(queue, [self = shared_from_this()] { self->RefreshShares(); }); });
    RefreshShares();
}

void LocalBooruCache::RefreshShares() {
    std::vector<Bytes> share_keys = db_.Read(action::local_booru_share_keys);
    Lock lock(lock_);
    shares_.clear();
    for (const Bytes& share_key : share_keys) shares_.emplace(share_key, nullptr);
    ++refreshes_;
}

void LocalBooruCache::CheckShareAuthorised(const Bytes& share_key) {
    GetGalleryInfo(share_key);
}

void LocalBooruCache::CheckFileAuthorised(const Bytes& share_key, const Hash& hash) {
    GetPageInfo(share_key, hash);
}

LocalBooruCache::SharePtr LocalBooruCache::GetGalleryInfo(const Bytes& share_key) {
    if (!services_.GetService(LOCAL_BOORU_SERVICE_KEY)->IsFunctional()) {
        throw InsufficientCredentialsException(
            "This booru has used all its monthly data. Please try again next month.");
    }
    SharePtr share = GetShare(share_key);
    if (TimeHasPassed(share->timeout)) throw InsufficientCredentialsException("This share has expired.");
    return share;
}

LocalBooruCache::Page LocalBooruCache::GetPageInfo(const Bytes& share_key, const Hash& hash) {
    SharePtr share = GetGalleryInfo(share_key);
    return {share, FindFile(*share, hash)};
}

MediaResultPtr LocalBooruCache::GetMediaResult(const Bytes& share_key, const Hash& hash) {
    return FindFile(*GetShare(share_key), hash);
}

LocalBooruCache::SharePtr LocalBooruCache::GetShare(const Bytes& share_key) {
    uint64_t refreshes;
    {
        Lock lock(lock_);
        auto found = shares_.find(share_key);
        if (found == shares_.end()) throw NotFoundException("Did not find that share on this booru.");
        if (found->second) return found->second;
        refreshes = refreshes_;
    }
    SharePtr share = Load(share_key);
    Lock lock(lock_);
    if (refreshes == refreshes_) shares_[share_key] = share;  // else it may be out of date already
    return share;
}

LocalBooruCache::SharePtr LocalBooruCache::Load(const Bytes& share_key) {
    std::optional<YamlValue> record = db_.Read(action::local_booru_share, share_key);
    if (!record) throw NotFoundException("Did not find that share on this booru.");

    auto share = std::make_shared<Share>();
    share->name = record->Get<std::string>("name");
    share->text = record->Get<std::string>("text");
    share->timeout = record->Get<std::optional<int64_t>>("timeout");
    share->media_results = db_.Read(action::media_results, record->Get<std::vector<Hash>>("hashes"), true);
    for (const MediaResultPtr& media_result : share->media_results) {
        share->hashes_to_media_results.emplace(media_result->GetHash(), media_result);
    }
    return share;
}

}  // namespace tarvel::client
