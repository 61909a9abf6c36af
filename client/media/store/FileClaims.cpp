#include "client/media/store/FileClaims.h"

namespace tarvel::client {

FileClaims::Import::Import(FileClaims& claims, const Hash& hash) : claims_(claims), hash_(hash) {
    Lock lock(claims_.lock_);
    ++claims_.imports_[hash_];
    claims_.marked_.erase({ORPHAN_TEST_FILE, hash_});
    claims_.marked_.erase({ORPHAN_TEST_THUMBNAIL, hash_});
}

FileClaims::Import::~Import() {
    Lock lock(claims_.lock_);
    auto import = claims_.imports_.find(hash_);
    if (--import->second == 0) claims_.imports_.erase(import);
}

std::optional<FileClaims::Ticket> FileClaims::MarkForDeletion(OrphanTest kind, const Hash& hash) {
    Lock lock(lock_);
    if (imports_.contains(hash)) return std::nullopt;
    return marked_[{kind, hash}] = ++last_ticket_;
}

bool FileClaims::ConfirmDeletion(OrphanTest kind, const Hash& hash, Ticket ticket) {
    Lock lock(lock_);
    auto found = marked_.find({kind, hash});
    if (found == marked_.end() || found->second != ticket) return false;
    marked_.erase(found);
    return true;
}

}  // namespace tarvel::client
