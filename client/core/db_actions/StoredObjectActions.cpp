#include "client/core/db_actions/StoredObjectActions.h"

namespace tarvel::client {

StoredObject StoredObject::From(const SerialisableBase& object) {
    // The tuple is made under the object's lock, name and all.
    JsonValue tuple = object.GetSerialisableTuple();
    JsonList& parts = tuple.as_array();
    StoredObject result{FromJson<int>(parts.front()), std::nullopt, FromJson<int>(parts[parts.size() - 2]),
                        std::move(parts.back())};
    if (parts.size() == 4) result.name = FromJson<std::string>(parts[1]);
    return result;
}

}  // namespace tarvel::client
