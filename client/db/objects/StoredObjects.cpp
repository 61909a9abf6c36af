#include "client/db/objects/StoredObjects.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/db/common/SideFiles.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/database/DiskFull.h"

namespace tarvel::client {

namespace {

std::string Describe(int type) {
    return "dump_type " + std::to_string(type);
}

std::string Describe(int type, const std::string& name, int64_t timestamp) {
    return fmt::format("{} dump_name {} timestamp {}", Describe(type), CutToCodePoints(name, 10), timestamp);
}

std::string DescribeStorable(const StoredObject& object) {
    std::string text = GetSerialisableTypeName(object.type);
    return object.name ? text + " with name " + *object.name : text;
}

// A name may be longer than that of a file.
std::string ForFilename(const std::string& description) {
    return std::string(CutToCodePoints(description, 50));
}

}  // namespace

void StoredObjects::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::serialisable, &StoredObjects::Get, this);
    actions.Serve(action::write_serialisable, &StoredObjects::Set, this);
    actions.Serve(action::serialisable_named, &StoredObjects::GetNamed, this);
    actions.Serve(action::serialisable_names, &StoredObjects::GetNames, this);
    actions.Serve(action::serialisable_names_to_backup_timestamps, &StoredObjects::GetNamesToBackupTimestamps, this);
    actions.Serve(action::delete_serialisable_named, &StoredObjects::DeleteNamed, this);
    actions.Serve(action::serialisables_overwrite, &StoredObjects::Overwrite, this);
    actions.Serve(action::serialisable_simple, &StoredObjects::GetSimple, this);
    actions.Serve(action::write_serialisable_simple, &StoredObjects::SetSimple, this);
}

// ---- reading

JsonValue StoredObjects::Parse(const Bytes& dump, const std::string& description,
                               const std::function<void()>& delete_row) {
    try {
        return ParseJson(dump.view());
    } catch (const SerialisationException&) {
        PrintException();
    }
    // The row goes only when its bytes are safe, and goes for good: what reads it fails and is taken back.
    std::filesystem::path path = WriteSideFile(connection_.GetFolder(), description, dump);
    delete_row();
    if (connection_.IsInTransaction()) {
        connection_.Commit();
        connection_.BeginImmediate();
    }
    std::string message = fmt::format(
        "A serialised object failed to load! Its description is \"{}\".\n\nThis error could be due to several factors, "
        "but is most likely a hard drive fault (perhaps your computer recently had a bad power cut?).\n\nThe database "
        "has attempted to delete the broken object, errors have been written to the log, and the object's dump written "
        "to {}. Depending on the object, your client may no longer be able to boot, or it may have lost something like "
        "a session or a subscription.\n\nPlease review the 'database recovery.txt' file in your install_dir/help "
        "directory as background reading, and if the situation or fix here is not obvious, please ask for help.",
        description, path.string());
    ShowText(message);
    throw SerialisationException(message);
}

bool StoredObjects::Has(int type) {
    return db_.QueryOne<int>("SELECT 1 FROM json_dumps WHERE dump_type = ?;", type).has_value();
}

SerialisablePtr StoredObjects::Get(int type) {
    auto row = db_.QueryOne<int, Bytes>("SELECT version, dump FROM json_dumps WHERE dump_type = ?;", type);
    if (!row) return nullptr;
    auto& [version, dump] = *row;
    JsonValue info =
        Parse(dump, Describe(type), [&] { db_.Execute("DELETE FROM json_dumps WHERE dump_type = ?;", type); });
    try {
        return CreateFromSerialisableTuple(JsonList{type, version, std::move(info)});
    } catch (const SerialisationException&) {
        // The caller is likely to store a default object in its place, and this may be years of the user's settings.
        LogErrors([&] { WriteSideFile(connection_.GetFolder(), Describe(type), dump); });
        throw;
    }
}

std::vector<SerialisablePtr> StoredObjects::GetNamed(int type, const std::optional<std::string>& name,
                                                     std::optional<int64_t> timestamp) {
    const std::string select = "SELECT dump_name, version, timestamp, dump FROM json_dumps_named WHERE dump_type = ?";
    using Row = std::tuple<std::string, int, int64_t, Bytes>;
    std::vector<Row> rows;
    if (!name) {
        rows = db_.QueryList<std::string, int, int64_t, Bytes>(select + ";", type);
    } else {
        auto row = timestamp ? db_.QueryOne<std::string, int, int64_t, Bytes>(
                                   select + " AND dump_name = ? AND timestamp = ?;", type, *name, *timestamp)
                             : db_.QueryOne<std::string, int, int64_t, Bytes>(
                                   select + " AND dump_name = ? ORDER BY timestamp DESC LIMIT 1;", type, *name);
        if (!row) throw DataMissing("There is no stored object \"" + *name + "\"!");
        rows.push_back(std::move(*row));
    }

    std::vector<SerialisablePtr> objects;
    for (const auto& [row_name, version, row_timestamp, dump] : rows) {
        JsonValue info =
            Parse(dump, Describe(type, row_name, row_timestamp), [&] { DeleteNamed(type, row_name, row_timestamp); });
        objects.push_back(
            CreateFromSerialisableTuple(JsonList{type, std::string_view(row_name), version, std::move(info)}));
    }
    return objects;
}

std::set<std::string> StoredObjects::GetNames(int type) {
    return db_.QuerySet<std::string>("SELECT DISTINCT dump_name FROM json_dumps_named WHERE dump_type = ?;", type);
}

std::map<std::string, std::vector<int64_t>> StoredObjects::GetNamesToBackupTimestamps(int type) {
    std::map<std::string, std::vector<int64_t>> timestamps;
    for (auto&& [name, timestamp] : db_.Query<std::string, int64_t>(
             "SELECT dump_name, timestamp FROM json_dumps_named WHERE dump_type = ? ORDER BY timestamp;", type)) {
        timestamps[name].push_back(timestamp);
    }
    for (auto& [name, times] : timestamps) times.pop_back();  // the newest is no backup
    std::erase_if(timestamps, [](const auto& entry) { return entry.second.empty(); });
    return timestamps;
}

JsonValue StoredObjects::GetSimple(const std::string& name) {
    auto dump = db_.QueryOne<Bytes>("SELECT dump FROM json_dict WHERE name = ?;", name);
    if (!dump) return nullptr;
    return Parse(*dump, "name " + name, [&] { SetSimple(name, nullptr); });
}

// ---- storing

std::string StoredObjects::Dump(const StoredObject& object) {
    try {
        return DumpJson(object.info);
    } catch (const SerialisationException&) {
        PrintException();
        std::string description = DescribeStorable(object);
        auto path = WriteSideFile(connection_.GetFolder(), ForFilename(description),
                                  Bytes(boost::json::serialize(object.info)));
        throw SerialisationException(fmt::format(
            "Trying to json dump the object {} caused an error. Its serialisable info has been written to {}.",
            description, path.string()));
    }
}

void StoredObjects::Insert(const std::string& description, const std::string& dump,
                           const std::function<void()>& insert) {
    try {
        insert();
    } catch (const std::exception& error) {
        // When the drive was cut off, it would not take the dump either, and the database runs the job again.
        if (!db_.IsInTransaction() && !WasCausedBy<DatabaseFullException>(error)) throw;
        auto path = WriteSideFile(connection_.GetFolder(), ForFilename(description), Bytes(dump));
        Print(fmt::format("Could not store {} ({}).", description, ToHumanBytes(static_cast<int64_t>(dump.size()))));
        ShowText(fmt::format("Had a problem saving a JSON object. The dump has been written to {}.", path.string()));
        throw;
    }
}

void StoredObjects::Set(const StoredObject& object) {
    std::string dump = Dump(object);
    if (object.name) {
        int64_t timestamp = MakeRoomForNamed(object.type, *object.name);
        Insert(DescribeStorable(object), dump, [&] {
            db_.Execute(
                "INSERT INTO json_dumps_named (dump_type, dump_name, version, timestamp, dump) VALUES (?, ?, ?, "
                "?, ?);",
                object.type, *object.name, object.version, timestamp, Bytes(dump));
        });
    } else {
        Insert(DescribeStorable(object), dump, [&] {
            db_.Execute("REPLACE INTO json_dumps (dump_type, version, dump) VALUES (?, ?, ?);", object.type,
                        object.version, Bytes(dump));
        });
    }
}

// Deletes what the next object of that name replaces, and gives the time to store it at. That is later than the time of
// every other one, also when two are stored within a second or the clock was set back: the newest stays the newest.
int64_t StoredObjects::MakeRoomForNamed(int type, const std::string& name) {
    if (type != SERIALISABLE_TYPE_GUI_SESSION) {
        DeleteNamed(type, name, std::nullopt);
        return GetNow();
    }
    auto timestamps = db_.QueryList<int64_t>(
        "SELECT timestamp FROM json_dumps_named WHERE dump_type = ? AND dump_name = ? ORDER BY timestamp DESC;", type,
        name);
    if (timestamps.empty()) return GetNow();
    auto num_backups =
        static_cast<size_t>(std::max<int64_t>(client_.GetOptions().GetInteger("number_of_gui_session_backups"), 1));
    for (size_t i = num_backups; i < timestamps.size(); ++i) DeleteNamed(type, name, timestamps[i]);
    return std::max(GetNow(), timestamps.front() + 1);
}

void StoredObjects::DeleteNamed(int type, const std::optional<std::string>& name, std::optional<int64_t> timestamp) {
    if (!name) {
        db_.Execute("DELETE FROM json_dumps_named WHERE dump_type = ?;", type);
    } else if (!timestamp) {
        db_.Execute("DELETE FROM json_dumps_named WHERE dump_type = ? AND dump_name = ?;", type, *name);
    } else {
        db_.Execute("DELETE FROM json_dumps_named WHERE dump_type = ? AND dump_name = ? AND timestamp = ?;", type,
                    *name, *timestamp);
    }
}

void StoredObjects::Overwrite(const std::vector<int>& types, const std::vector<StoredObject>& objects) {
    for (int type : types) DeleteNamed(type, std::nullopt, std::nullopt);
    for (const StoredObject& object : objects) Set(object);
}

void StoredObjects::SetSimple(const std::string& name, const JsonValue& value) {
    if (value.is_null()) {
        db_.Execute("DELETE FROM json_dict WHERE name = ?;", name);
        return;
    }
    std::string dump = DumpJson(value);
    Insert("the value " + name, dump,
           [&] { db_.Execute("REPLACE INTO json_dict (name, dump) VALUES (?, ?);", name, Bytes(dump)); });
}

}  // namespace tarvel::client
