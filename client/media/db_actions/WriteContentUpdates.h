#pragma once

#include "foundation/base/model/ContentUpdate.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// Write the updates and publish them to the views. Neither can be undone by the user: windows call
// GUIContext::WriteContentUpdates for that.
void WriteContentUpdates(TarvelDB& db, ServiceKeysToContentUpdates updates);  // returns at once
void WriteContentUpdatesSynchronous(TarvelDB& db, ServiceKeysToContentUpdates updates);
void WriteContentUpdatesInTurn(TarvelDB& db, ServiceKeysToContentUpdates updates);  // one of many: see WriteInTurn.h

}  // namespace tarvel::client
