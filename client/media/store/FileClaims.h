#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>

#include "client/media/db_actions/FileActions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

// Prevents a race in which a file is deleted as an orphan while it is being imported: an importer stores the bytes
// before the database knows of them. Thread-safe.
//
// The deleter marks the file, asks the database whether it is an orphan, and confirms the deletion with the store
// locked. An import that begins in between removes the mark.
class FileClaims {
public:
    // An importer holds this from before it stores the file until the database has recorded it.
    class Import {
    public:
        Import(FileClaims& claims, const Hash& hash);
        ~Import();
        Import(const Import&) = delete;
        Import& operator=(const Import&) = delete;

    private:
        FileClaims& claims_;
        const Hash hash_;
    };

    // A file and its thumbnail are marked separately. Only the latest ticket is valid, so a deleter that asked the
    // database before an import cannot use the mark of one that asks after it.
    using Ticket = int64_t;
    std::optional<Ticket> MarkForDeletion(OrphanTest kind, const Hash& hash);  // nullopt while it is being imported
    // Removes the mark. Returns false if an import or another deleter has come since.
    bool ConfirmDeletion(OrphanTest kind, const Hash& hash, Ticket ticket);

private:
    Mutex lock_;
    std::map<Hash, int> imports_ GUARDED_BY(lock_);
    std::map<std::pair<OrphanTest, Hash>, Ticket> marked_ GUARDED_BY(lock_);
    Ticket last_ticket_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client
