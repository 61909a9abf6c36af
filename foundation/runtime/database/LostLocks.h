#pragma once

#include <cstdint>

namespace tarvel {

// SQLite's locks belong to the whole process, and a file loses them when any thread closes it, even if that one only
// read it. Another program that finds no lock may then delete changes that are not in the file yet.

// Whoever has read a database's files by other means than SQLite, while they may have been in use, calls this
// afterwards. Each TarvelDB then opens its files again. Thread-safe.
void NoteLostLocks();
uint64_t CountLostLocks();

}  // namespace tarvel
