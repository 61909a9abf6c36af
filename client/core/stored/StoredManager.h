#pragma once

#include <atomic>
#include <optional>

#include "client/core/db_actions/StoredObjectActions.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

// Base of managers that are stored whole, one of each type: of the client API, of bandwidth, sessions, domains and
// logins. The controller reads them when the client starts, and saves those that have changed now and then:
//
//     class ClientAPIManager : public Serialisable<ClientAPIManager, SERIALISABLE_TYPE_…, 1, StoredManager> {
//
// Whoever changes one calls SetDirty after the change. Any thread may call these.
class StoredManager : public SerialisableBase {
public:
    void SetDirty() { dirty_ = true; }
    bool IsDirty() const { return dirty_; }

    // Its stored form, if it has changed since the last call. Who fails to save that marks it dirty again. The mark
    // goes first: what changes from then on is saved the next time, too.
    std::optional<StoredObject> TakeChanges() {
        if (!dirty_.exchange(false)) return std::nullopt;
        try {
            return StoredObject::From(*this);
        } catch (...) {
            SetDirty();
            throw;
        }
    }

private:
    std::atomic<bool> dirty_{false};
};

}  // namespace tarvel::client
