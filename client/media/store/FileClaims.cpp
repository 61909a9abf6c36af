#include "client/media/store/FileClaims.h"

namespace tarvel::client {

FileClaims::Import::Import(FileClaims& claims, const Hash& hash) : claims_(claims), hash_(hash) {
    Lock lock(claims_.lock_);
    ++claims_.imports_[hash_];
    claims_.condemned_.erase({ORPHAN_TEST_FILE, hash_});
    claims_.condemned_.erase({ORPHAN_TEST_THUMBNAIL, hash_});
}

FileClaims::Import::~Import() {
    Lock lock(claims_.lock_);
    auto import = claims_.imports_.find(hash_);
    if (--import->second == 0) claims_.imports_.erase(import);
}

std::optional<FileClaims::Verdict> FileClaims::Condemn(OrphanTest kind, const Hash& hash) {
    Lock lock(lock_);
    if (imports_.contains(hash)) return std::nullopt;
    return condemned_[{kind, hash}] = ++last_verdict_;
}

bool FileClaims::Execute(OrphanTest kind, const Hash& hash, Verdict verdict) {
    Lock lock(lock_);
    auto found = condemned_.find({kind, hash});
    if (found == condemned_.end() || found->second != verdict) return false;
    condemned_.erase(found);
    return true;
}

}  // namespace tarvel::client
