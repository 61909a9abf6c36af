#pragma once

#include <filesystem>

#include "client/media/db_actions/SearchActions.h"
#include "client/media/places/Claims.h"
#include "foundation/base/Snapshot.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/serialisation/Serialisable.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

class ClientFilesManager;
class ClientOptions;
struct LegacyOptions;

namespace topic {

// The daemon looks for work now: the user has edited the export folders, or resumed them.
inline constexpr Topic<> notify_new_export_folders{"notify_new_export_folders"};
inline constexpr Topic<> notify_restart_export_folders_daemon{"notify_restart_export_folders_daemon"};

}  // namespace topic

// What an export folder works with.
struct ExportTools {
    TarvelDB& db;
    ClientFilesManager& files;
    const ClientOptions& options;
    const Snapshot<LegacyOptions>& legacy_options;

    bool MustStop() const;  // export folders are paused or held, or the thread is shutting down
};

// A folder that the client keeps filled with the results of a search. It lives in the database. It has no lock: the
// daemon loads it afresh for each run, and the editor makes new ones.
class ExportFolder : public SerialisableNamed<ExportFolder, SERIALISABLE_TYPE_EXPORT_FOLDER, 4>, public FolderUser {
public:
    struct Settings {
        std::filesystem::path path = {};
        ExportFolderType export_type = EXPORT_FOLDER_TYPE_REGULAR;
        bool delete_from_client_after_export = false;   // never for EXPORT_FOLDER_TYPE_SYNCHRONISE
        FileSearchContextPtr file_search_context = {};  // null: "my files", without predicates
        bool run_regularly = true;
        int64_t period = 3600;  // seconds
        std::string phrase = "{hash}";
        int64_t last_checked = 0;
        bool paused = false;  // cleared by run_now
        bool run_now = false;
        std::vector<Bytes> marker_ids = {};  // of its folders on all drives that it knows; see KnownPlace.h
    };

    explicit ExportFolder(std::string name = {});
    ExportFolder(std::string name, Settings settings);

    const Settings& ToTuple() const { return settings_; }

    Claims GetClaims() const override;  // none if its runs delete nothing, in the folder or in the library

    void RunNow();  // at the daemon's next run; also unpauses. The caller saves the folder

    // Exports if that is due, and saves itself. An error is shown and pauses the folder, unless its drive or one of the
    // library's was away: the next call then goes on. Only ShutdownException is thrown, and it changes nothing.
    void DoWork(const ExportTools& tools);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    Settings settings_;
};

// The paths of all stored export folders. A damaged one is left out.
std::vector<std::filesystem::path> ReadExportPaths(TarvelDB& db);

// The body of the repeating job: gives each stored export folder its turn. TG::export_folders_running is raised
// meanwhile.
void DAEMONCheckExportFolders(const ExportTools& tools);

}  // namespace tarvel::client
