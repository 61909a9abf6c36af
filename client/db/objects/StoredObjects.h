#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/db/common/RunningClient.h"
#include "foundation/runtime/database/ActionHandlers.h"
#include "foundation/runtime/database/DatabaseConnection.h"

namespace tarvel::client {

// Whole objects, stored as JSON: one of each type, any number with names, and plain values. Most of the client's
// settings are such objects, and some hold secrets: their content is never logged.
//
// An object whose text is damaged is moved to a file beside the database, so that the client can go on without it, and
// reading it fails. One that is only not understood, as after going back to an older program, stays where it is.
//
// Owned by the database and used on its thread.
class StoredObjects {
public:
    StoredObjects(DatabaseConnection& connection, RunningClient& client)
        : connection_(connection), db_(connection.sqlite()), client_(client) {}

    void ServeActions(ActionHandlers& actions);

    // ---- one of each type, and plain values. Absent: null
    SerialisablePtr Get(int type);
    bool Has(int type);
    JsonValue GetSimple(const std::string& name);
    void SetSimple(const std::string& name, const JsonValue& value);  // null deletes

    // Stores an object of either kind. GUI sessions keep their older versions as backups, others are replaced.
    void Set(const StoredObject& object);

    // ---- with names. Without a name: every one of the type; without a time: the newest. Throws DataMissing when there
    // is no object of the given name and time
    std::vector<SerialisablePtr> GetNamed(int type, const std::optional<std::string>& name,
                                          std::optional<int64_t> timestamp);
    std::set<std::string> GetNames(int type);
    std::map<std::string, std::vector<int64_t>> GetNamesToBackupTimestamps(int type);
    void DeleteNamed(int type, const std::optional<std::string>& name, std::optional<int64_t> timestamp);
    void Overwrite(const std::vector<int>& types, const std::vector<StoredObject>& objects);

private:
    int64_t MakeRoomForNamed(int type, const std::string& name);
    std::string Dump(const StoredObject& object);
    void Insert(const std::string& description, const std::string& dump, const std::function<void()>& insert);
    JsonValue Parse(const Bytes& dump, const std::string& description, const std::function<void()>& delete_row);

    DatabaseConnection& connection_;
    Sqlite& db_;
    RunningClient& client_;
};

}  // namespace tarvel::client
