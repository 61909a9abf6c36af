#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <utility>

#include "client/media/db_actions/FileActions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

// Keeps files that are being deleted and imported at the same time. An importer stores a file's bytes before the
// database knows of them, so that to everybody else they look as if nobody wanted them.
//
// Whoever deletes condemns the file first, then asks the database whether anybody wants it, and deletes it only if it
// is still condemned once the store is locked. An import that begins anywhere in between has pardoned it. Any thread.
class FileClaims {
public:
    // From before the bytes are stored until the database has recorded them.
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

    // A file and its thumbnail are condemned apart. The verdict is the caller's own: one that asked the database before
    // an import must not delete by the verdict of another that asks after it. Of two, the later one holds.
    using Verdict = int64_t;
    std::optional<Verdict> Condemn(OrphanTest kind, const Hash& hash);  // none: it is being imported
    // Whether the verdict still holds; not any more after this.
    bool Execute(OrphanTest kind, const Hash& hash, Verdict verdict);

private:
    Mutex lock_;
    std::map<Hash, int> imports_ GUARDED_BY(lock_);
    std::map<std::pair<OrphanTest, Hash>, Verdict> condemned_ GUARDED_BY(lock_);
    Verdict last_verdict_ GUARDED_BY(lock_) = 0;
};

}  // namespace tarvel::client
