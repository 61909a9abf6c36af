#pragma once

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/database/Sqlite.h"

// What is thrown instead of a plain TarvelException or SqliteException when a disk has no room left.
namespace tarvel {

TARVEL_EXCEPTION(DiskFullException, TarvelException);
TARVEL_EXCEPTION(DatabaseFullException, SqliteException);

}  // namespace tarvel
