#pragma once

#include <functional>
#include <string>
#include <vector>

#include "client/db/objects/OlderRecords.h"
#include "client/db/objects/StoredObjects.h"
#include "client/db/services/ServiceTables.h"

namespace tarvel::client {

// One step of an update, from `version` to the next. The database changes its own tables (VersionSteps); the client
// gets this to change the stored managers, whose classes the database does not know.
struct VersionStep {
    int version;
    Sqlite& db;
    ServiceTables& services;
    StoredObjects& objects;
    OlderRecords& older_records;
    std::vector<std::string>& initial_messages;  // shown once the client has booted

    // Runs work whose failure must not stop the update: its changes are undone, the error is logged, and the note, if
    // any, joins the initial messages.
    void Guard(const std::string& failure_note, const std::function<void()>& work) const;
};

}  // namespace tarvel::client
