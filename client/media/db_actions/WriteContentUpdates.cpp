#include "client/media/db_actions/WriteContentUpdates.h"

#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/WriteInTurn.h"

namespace tarvel::client {

void WriteContentUpdates(TarvelDB& db, ServiceKeysToContentUpdates updates) {
    db.Write(action::content_updates, std::make_shared<const ServiceKeysToContentUpdates>(std::move(updates)), true);
}

void WriteContentUpdatesSynchronous(TarvelDB& db, ServiceKeysToContentUpdates updates) {
    db.WriteSynchronous(action::content_updates,
                        std::make_shared<const ServiceKeysToContentUpdates>(std::move(updates)), true);
}

void WriteContentUpdatesInTurn(TarvelDB& db, ServiceKeysToContentUpdates updates) {
    WriteInTurn(db, action::content_updates, std::make_shared<const ServiceKeysToContentUpdates>(std::move(updates)),
                true);
}

}  // namespace tarvel::client
