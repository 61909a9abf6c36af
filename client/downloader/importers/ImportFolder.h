#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "client/core/import_options/FilenameTaggingOptions.h"
#include "client/downloader/seeds/FileSeedCache.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/media/places/Claims.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

// A watched folder: its new and changed files are imported, tagged from their paths, and then deleted, moved or left
// according to their outcome. It lives in the database. It has no lock: the daemon loads it afresh for each run, and
// editors work on copies of their own.
class ImportFolder : public SerialisableNamed<ImportFolder, SERIALISABLE_TYPE_IMPORT_FOLDER, 6>, public FolderUser {
public:
    // The outcomes that have an action, in the order in which the actions run.
    static constexpr std::array ACTIONABLE_STATUSES = {STATUS_SUCCESSFUL_AND_NEW, STATUS_SUCCESSFUL_BUT_REDUNDANT,
                                                       STATUS_DELETED, STATUS_ERROR};

    // What the user edits.
    struct Settings {
        Settings();  // the defaults, with the "quiet" file import options

        std::string name;
        std::filesystem::path path;
        std::vector<Mime> mimes{ALLOWED_MIMES.begin(), ALLOWED_MIMES.end()};
        FileImportOptionsPtr file_import_options;
        TagImportOptionsPtr tag_import_options;  // only the additional tags are used
        std::map<ServiceKey, FilenameTaggingOptions> tag_service_keys_to_filename_tagging_options;
        std::map<ImportStatus, ImportFolderAction> actions;
        std::map<ImportStatus, std::filesystem::path> action_locations;  // for IMPORT_FOLDER_MOVE
        int64_t period = 3600;                                           // seconds
        bool check_regularly = true;
        bool paused = false;
        bool check_now = false;
        bool show_working_popup = true;
        bool publish_files_to_popup_button = true;
        bool publish_files_to_page = false;
    };

    explicit ImportFolder(std::string name = {}, std::filesystem::path path = {});

    Settings ToTuple() const;
    // A new path empties the queue and is checked at the next run. Other file types remove the ignored files from it,
    // so that they are found again.
    void SetTuple(Settings settings);
    auto ToListBoxTuple() const {
        return std::tuple(name_, settings_.path, settings_.paused, settings_.check_regularly, settings_.period);
    }

    Claims GetClaims() const override;

    void CheckNow();  // at the daemon's next run; also unpauses
    void PausePlay() { settings_.paused = !settings_.paused; }
    bool Paused() const { return settings_.paused; }
    const FileSeedCachePtr& GetFileSeedCache() const { return file_seed_cache_; }
    void SetFileSeedCache(FileSeedCachePtr cache) { file_seed_cache_ = std::move(cache); }

    // Scans the folder if that is due, imports for an hour at most, and saves itself. An error is shown and pauses the
    // folder; only ShutdownException is thrown.
    void DoWork();

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    friend class ImportFolderRun;

    Settings settings_;  // the name is the base class's
    FileSeedCachePtr file_seed_cache_ = std::make_shared<FileSeedCache>();
    int64_t last_checked_ = 0;
};

}  // namespace tarvel::client
