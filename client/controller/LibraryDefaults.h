#pragma once

#include <memory>
#include <vector>

#include "client/core/db_actions/StoredObjectActions.h"

namespace tarvel {
class TarvelDB;
}

// The stored objects that a new library begins with.
namespace tarvel::client {

class ClientOptions;

std::shared_ptr<ClientOptions> MakeDefaultLibraryOptions();
std::vector<StoredObject> MakeDefaultLibraryObjects();  // managers, shortcut sets and file lookup scripts

// A library from before the downloader has the current version number, but none of the network managers. This gives
// such a library each kind of default object that it has none of, without telling the user. Other libraries stay as
// they are: what is missing there was deleted or lost.
void FillInDefaultObjects(TarvelDB& db, ClientOptions& options);

}  // namespace tarvel::client
