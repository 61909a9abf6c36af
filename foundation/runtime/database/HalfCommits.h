#pragma once

#include <filesystem>
#include <vector>

#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel {

// SQLite commits the files of one connection one after the other when they keep write-ahead logs. A crash or a full
// disk in between leaves some files with the last transaction and some without it, and what one file says of another is
// wrong.
//
// So each transaction gives all files the same new number, as their "user_version". When the last one reached only some
// files, Undo takes it back from them.
class HalfCommits {
public:
    // For files that are closed; does nothing when the numbers differ for another reason, such as a file from a backup.
    // Throws DatabaseInUseException while another program has one open. Until the next call, this object then keeps
    // that program from copying the logs into the files as it closes them, after which nothing could be taken back.
    void Undo(const std::vector<std::filesystem::path>& paths);

private:
    std::vector<FileDescriptor> locks_;  // while it waits for another program
};

}  // namespace tarvel
