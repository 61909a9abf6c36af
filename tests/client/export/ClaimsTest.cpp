#include <gmock/gmock.h>

#include "client/downloader/importers/ImportFolder.h"
#include "client/media/export/ExportFolder.h"
#include "client/media/places/Claims.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/Paths.h"
#include "tests/support/downloader/ImporterTest.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;

enum class Owner {
    DATABASE,
    STORE,
    BACKUP,
    BACKED_UP_FILES,  // the folder of files in the backup
    SYNCHRONISED,
    PAUSED,  // synchronised, too
    IMPORTED,
    PURGED,    // imported, and files that were deleted from the library are deleted there
    MOVED_TO,  // by an import folder
    LEFT_TO,   // by an export folder that deletes the files from the library
};

// Who may use a folder that is another one's, lies in it, or holds it.
class FolderClaims : public ImporterTest {
protected:
    FolderClaims() { SetDatabaseFolder(dir_ / "elsewhere"); }
    ~FolderClaims() override { SetDatabaseFolder(fs::current_path()); }

    Claims GetClaims(Owner owner, const std::string& name, const fs::path& path) const {
        if (owner == Owner::SYNCHRONISED || owner == Owner::PAUSED || owner == Owner::LEFT_TO) {
            ExportFolder::Settings settings{.path = path, .paused = owner == Owner::PAUSED};
            settings.delete_from_client_after_export = owner == Owner::LEFT_TO;
            if (owner != Owner::LEFT_TO) settings.export_type = EXPORT_FOLDER_TYPE_SYNCHRONISE;
            return ExportFolder(name, settings).GetClaims();
        }
        ImportFolder folder(name, owner == Owner::MOVED_TO ? dir_ / "new" : path);
        ImportFolder::Settings settings = folder.ToTuple();
        if (owner == Owner::PURGED) settings.actions[STATUS_DELETED] = IMPORT_FOLDER_DELETE;
        if (owner == Owner::MOVED_TO) {
            settings.actions[STATUS_ERROR] = IMPORT_FOLDER_MOVE;
            settings.action_locations[STATUS_ERROR] = path;
        }
        folder.SetTuple(settings);
        return folder.GetClaims();
    }

    // Returns the folder that belongs to the owner from now on.
    fs::path Claim(Owner owner) {
        const fs::path place = dir_ / "place/own";
        switch (owner) {
            case Owner::DATABASE:
                SetDatabaseFolder(place);
                break;
            case Owner::STORE:
                return location_;
            case Owner::BACKUP:
                options_.SetNoneableString("backup_path", place.string());
                break;
            case Owner::BACKED_UP_FILES:
                options_.SetNoneableString("backup_path", place.string());
                return place / "client_files";
            default:
                claims_ = GetClaims(owner, "other", place);
        }
        return place;
    }
    void Free() {
        SetDatabaseFolder(dir_ / "elsewhere");
        options_.SetNoneableString("backup_path", std::nullopt);
        claims_.clear();
    }

    bool MayUse(Owner owner, const fs::path& path) {
        try {
            CheckClaims(GetClaims(owner, "new", path), {GetLibraryClaims(*files_, options_), claims_});
            return true;
        } catch (const VetoException&) {
            return false;
        }
    }

    const test::TemporaryFolder dir_;
    Claims claims_;
};

TEST_F(FolderClaims, NobodyDeletesWhatAnotherOneKeeps) {
    using enum Owner;
    // Refused are folders that are the owner's ("="), lie in it ("<") or hold it (">").
    const std::map<Owner, std::map<Owner, std::string>> refused = {
        {SYNCHRONISED,
         {{DATABASE, "=<>"},
          {STORE, "=<>"},
          {BACKUP, "=>"},
          {BACKED_UP_FILES, "=<>"},
          {SYNCHRONISED, "=<>"},
          {PAUSED, ""},
          {IMPORTED, "=>"},
          {PURGED, "=>"},
          {MOVED_TO, "=>"},
          {LEFT_TO, "=>"}}},
        {LEFT_TO,
         {{DATABASE, ""},
          {STORE, "=<"},
          {BACKUP, ""},
          {BACKED_UP_FILES, "=<"},
          {SYNCHRONISED, "=<"},
          {PAUSED, "=<"},
          {IMPORTED, ""},
          {PURGED, "=<"},
          {MOVED_TO, ""},
          {LEFT_TO, ""}}},
        {IMPORTED,
         {{DATABASE, "=>"},
          {STORE, "=<>"},
          {BACKUP, "=>"},
          {BACKED_UP_FILES, "=<>"},
          {SYNCHRONISED, "=<"},
          {PAUSED, ""},
          {IMPORTED, ""},
          {PURGED, ""},
          {MOVED_TO, ""},
          {LEFT_TO, ""}}},
    };
    for (const auto& [user, row] : refused) {
        for (const auto& [owner, expected] : row) {
            const fs::path place = Claim(owner);
            fs::create_directories(place / "inner");
            for (const bool through_link : {false, true}) {
                std::string found;
                for (const auto& [relation, path] :
                     {std::pair('=', place), std::pair('<', place / "inner"), std::pair('>', place.parent_path())}) {
                    fs::path used = path;
                    if (through_link) {
                        fs::remove(dir_ / "link");
                        fs::create_directory_symlink(path, dir_ / "link");
                        used = dir_ / "link";
                    }
                    if (!MayUse(user, used)) found += relation;
                }
                EXPECT_EQ(expected, found) << static_cast<int>(user) << " in " << static_cast<int>(owner)
                                           << (through_link ? " through a link" : "");
            }
            Free();
            fs::remove_all(dir_ / "place");
            fs::remove(place / "inner");
        }
    }
}

}  // namespace
}  // namespace tarvel::client
