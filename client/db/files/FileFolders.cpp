#include "client/db/files/FileFolders.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/DriveCalls.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

constexpr size_t NUM_PREFIXES = 512;

std::vector<std::string> GetPrefixes() {
    constexpr std::string_view digits = "0123456789abcdef";
    std::vector<std::string> prefixes;
    for (char kind : {'f', 't'}) {
        for (char first : digits) {
            for (char second : digits) prefixes.push_back({kind, first, second});
        }
    }
    return prefixes;
}

}  // namespace

void FileFolders::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::client_files_locations, &FileFolders::GetFolders, this);
    actions.Serve(action::relocate_client_files, &FileFolders::Relocate, this);
    actions.Serve(action::repair_client_files, &FileFolders::Repair, this);
    actions.Serve(action::ideal_client_files_locations, &FileFolders::GetIdealLocations, this);
    actions.Serve(action::write_ideal_client_files_locations, &FileFolders::SetIdealLocations, this);
}

std::string FileFolders::ToStored(const std::filesystem::path& path) const {
    return ConvertAbsPathToPortablePath(path, connection_.GetFolder());
}

std::filesystem::path FileFolders::FromStored(const std::string& path) const {
    return ConvertPortablePathToAbsPath(path, connection_.GetFolder());
}

std::filesystem::path FileFolders::MakeDefaultFolder() const {
    std::filesystem::path folder = connection_.GetFolder() / "client_files";
    MakePrivateDirectory(folder);
    return folder;
}

// ---- where they are

// A location outside the database folder is stored as an absolute path. If the database is then moved to a folder above
// it, the location counts as portable and goes along with the next move, so its stored path must become relative.
void FileFolders::MakeLocationsPortable() {
    for (const char* table :
         {"client_files_locations", "ideal_client_files_locations", "ideal_thumbnail_override_location"}) {
        for (const std::string& stored : db_.QuerySet<std::string>(fmt::format("SELECT location FROM {};", table))) {
            if (std::filesystem::path(stored).is_relative()) continue;
            const std::string portable = ToStored(stored);
            if (std::filesystem::path(portable).is_absolute()) continue;
            db_.Execute(fmt::format("UPDATE {} SET location = ? WHERE location = ?;", table), portable, stored);
            connection_.SetHoldsWrites();  // the job is a read
        }
    }
}

FileFolders::Folders FileFolders::GetFolders() {
    MakeLocationsPortable();
    Folders folders;
    for (const auto& [prefix, location] :
         db_.Query<std::string, std::string>("SELECT prefix, location FROM client_files_locations;")) {
        folders[prefix] = FromStored(location);
    }
    if (folders.size() >= NUM_PREFIXES) return folders;

    show_serious_error_(
        "When fetching the directories where your files are stored, the database discovered some entries were "
        "missing!\n\nDefault values will now be inserted. If you have previously migrated your files or thumbnails, "
        "and assuming this is occuring on boot, you will next be presented with a dialog to remap them to the correct "
        "location.\n\nIf this is not happening on client boot, you should kill the tarvel process right now, as a "
        "serious hard drive fault has likely recently occurred.");
    std::filesystem::path folder = MakeDefaultFolder();
    for (const std::string& prefix : GetPrefixes()) {
        if (!folders.emplace(prefix, folder).second) continue;
        db_.Execute("INSERT INTO client_files_locations (prefix, location) VALUES (?, ?);", prefix, ToStored(folder));
    }
    return folders;
}

void FileFolders::Relocate(const std::string& prefix, const std::filesystem::path& destination) {
    db_.Execute("UPDATE client_files_locations SET location = ? WHERE prefix = ?;", ToStored(destination), prefix);
    connection_.Commit();
}

void FileFolders::Repair(const std::vector<RepairedLocation>& locations) {
    std::map<std::pair<char, std::filesystem::path>, std::map<std::filesystem::path, int>> moves;  // by kind of files
    for (const auto& [wrong_folder, prefix, right_folder] : locations) {
        const bool has_answered = CallDrive(right_folder, [right_folder, folder = right_folder / prefix] {
            MakeSureDirectoryExists(right_folder);
            MakePrivateDirectory(folder);
        });
        if (!has_answered) {
            throw DirectoryMissingException(fmt::format("The drive of {} gives no answer!", right_folder.string()));
        }
        // One folder can be stored in several ways.
        const auto stored =
            db_.QueryOne<std::string>("SELECT location FROM client_files_locations WHERE prefix = ?;", prefix);
        if (!stored || FromStored(*stored) != FromStored(ToStored(wrong_folder))) continue;
        db_.Execute("UPDATE client_files_locations SET location = ? WHERE prefix = ?;", ToStored(right_folder), prefix);
        ++moves[{prefix.front(), FromStored(*stored)}][FromStored(ToStored(right_folder))];
    }

    // Otherwise the next rebalancing would move all files back to the wrong folder.
    for (const auto& [prefix, location] : GetFolders()) moves.erase({prefix.front(), location});
    IdealLocations ideal = GetIdealLocations();
    for (const auto& [wrong, right_folders] : moves) {
        const auto& [kind, wrong_folder] = wrong;
        const auto& right_folder =
            std::ranges::max_element(right_folders, {}, &std::pair<const std::filesystem::path, int>::second)->first;
        if (kind == 't') {
            if (ideal.thumbnail_override == wrong_folder) ideal.thumbnail_override = right_folder;
        } else if (const auto weight = ideal.weights.extract(wrong_folder)) {
            ideal.weights[right_folder] += weight.mapped();
        }
    }
    if (!moves.empty() && !ideal.weights.empty()) SetIdealLocations(ideal);  // damage may have emptied the table
}

// ---- where they should be

IdealLocations FileFolders::GetIdealLocations() {
    IdealLocations locations;
    for (const auto& [location, weight] :
         db_.Query<std::string, double>("SELECT location, weight FROM ideal_client_files_locations;")) {
        locations.weights[FromStored(location)] = weight;
    }
    auto location = db_.QueryOne<std::string>("SELECT location FROM ideal_thumbnail_override_location;");
    if (location) locations.thumbnail_override = FromStored(*location);
    return locations;
}

void FileFolders::SetIdealLocations(const IdealLocations& locations) {
    if (locations.weights.empty()) throw DataMissing("No locations passed in ideal locations list!");
    db_.Execute("DELETE FROM ideal_client_files_locations;");
    db_.Execute("DELETE FROM ideal_thumbnail_override_location;");
    for (const auto& [folder, weight] : locations.weights) {
        db_.Execute("INSERT INTO ideal_client_files_locations (location, weight) VALUES (?, ?);", ToStored(folder),
                    weight);
    }
    if (locations.thumbnail_override) {
        db_.Execute("INSERT INTO ideal_thumbnail_override_location (location) VALUES (?);",
                    ToStored(*locations.thumbnail_override));
    }
}

}  // namespace tarvel::client
