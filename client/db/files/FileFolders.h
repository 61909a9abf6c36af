#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "client/media/db_actions/FileActions.h"
#include "foundation/runtime/database/ActionHandlers.h"
#include "foundation/runtime/database/DatabaseConnection.h"

namespace tarvel::client {

// In which folders the file store keeps its files: for each of 512 prefixes ("f00" to "fff", "t00" to "tff") the folder
// in which a subfolder of that name lies. Owned by the database and used on its thread.
class FileFolders {
public:
    FileFolders(DatabaseConnection& connection, std::function<void(const std::string& text)> show_serious_error)
        : connection_(connection), db_(connection.sqlite()), show_serious_error_(std::move(show_serious_error)) {}

    void ServeActions(ActionHandlers& actions);

private:
    using Folders = std::map<std::string, std::filesystem::path>;

    void MakeLocationsPortable();
    // Replaces missing rows by the default location, and tells the user.
    Folders GetFolders();
    // Commits the new place, so that the files in the old one can be deleted.
    void Relocate(const std::string& prefix, const std::filesystem::path& destination);
    void Repair(const std::vector<RepairedLocation>& locations);
    IdealLocations GetIdealLocations();
    void SetIdealLocations(const IdealLocations& locations);

    std::string ToStored(const std::filesystem::path& path) const;
    std::filesystem::path FromStored(const std::string& path) const;
    std::filesystem::path MakeDefaultFolder() const;

    DatabaseConnection& connection_;
    Sqlite& db_;
    const std::function<void(const std::string& text)> show_serious_error_;
};

}  // namespace tarvel::client
