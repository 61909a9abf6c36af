#include "client/media/FileClaims.h"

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

bool FileClaims::Condemn(OrphanTest kind, const Hash& hash) {
    Lock lock(lock_);
    if (imports_.contains(hash)) return false;
    condemned_.insert({kind, hash});
    return true;
}

bool FileClaims::Execute(OrphanTest kind, const Hash& hash) {
    Lock lock(lock_);
    return condemned_.erase({kind, hash}) > 0;
}

void FileClaims::Pardon(OrphanTest kind, const Hash& hash) {
    Lock lock(lock_);
    condemned_.erase({kind, hash});
}

}  // namespace tarvel::client
