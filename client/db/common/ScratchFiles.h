#pragma once

#include "client/core/Ids.h"
#include "foundation/runtime/database/Sqlite.h"

namespace tarvel::client {

// The files that a function works on, as the table mem.scratch_files to join with. There is one for all functions, so
// that statements on it are compiled once. A function fills it itself, and is done with it before it calls another one
// that does the same.
template <class HashIds>
void FillScratchFiles(Sqlite& db, const HashIds& hash_ids) {
    db.Execute("CREATE TABLE IF NOT EXISTS mem.scratch_files (hash_id INTEGER PRIMARY KEY);");
    db.Execute("DELETE FROM mem.scratch_files;");
    db.ExecuteMany("INSERT OR IGNORE INTO mem.scratch_files (hash_id) VALUES (?);", hash_ids);
}

}  // namespace tarvel::client
