#include "client/media/places/DrivePlace.h"

#include <map>

#include "client/core/db_actions/StoredObjectActions.h"
#include "foundation/base/text/UndecodableBytes.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace fs = std::filesystem;

bool IsDriveAway(TarvelDB& db, const fs::path& folder, bool is_new) {
    constexpr char RECORD[] = "folders_on_drives";  // by path, where each was without links
    std::error_code error;
    if (fs::exists(folder, error)) {  // as far as the drive of a network remembers
        static_cast<void>(fs::space(folder, error));
        if (error != std::errc::no_such_file_or_directory && !FindFreeSpace(folder)) return true;
    }
    const std::string place = EscapeUndecodableBytes(fs::weakly_canonical(folder, error).string());

    const JsonValue record = db.Read(action::serialisable_simple, RECORD);
    auto places =
        record.is_null() ? std::map<std::string, std::string>() : FromJson<std::map<std::string, std::string>>(record);
    const std::string path = EscapeUndecodableBytes(folder.string());
    const auto known = places.find(path);
    if (IsOnFixedDisk(folder)) {
        if (known == places.end()) return false;
        // A link may lead to another folder now, but one to a drive that is away leads nowhere.
        if (!is_new && (known->second == place || !fs::exists(folder, error))) return true;
        places.erase(known);
    } else {
        if (known != places.end() && known->second == place) return false;
        places[path] = place;
    }
    db.WriteSynchronous(action::write_serialisable_simple, RECORD, ToJson(places));
    return false;
}

}  // namespace tarvel::client
