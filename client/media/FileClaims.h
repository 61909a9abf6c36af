#pragma once

#include <map>
#include <set>
#include <utility>

#include "client/media/FileActions.h"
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

    // A file and its thumbnail are condemned apart.
    bool Condemn(OrphanTest kind, const Hash& hash);  // false: it is being imported
    bool Execute(OrphanTest kind, const Hash& hash);  // whether it is still condemned; not any more after this
    void Pardon(OrphanTest kind, const Hash& hash);

private:
    Mutex lock_;
    std::map<Hash, int> imports_ GUARDED_BY(lock_);
    std::set<std::pair<OrphanTest, Hash>> condemned_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
