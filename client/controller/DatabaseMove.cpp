#include "client/controller/DatabaseMove.h"

#include <fstream>

#include <fmt/format.h>

#include "client/core/stored/Secrets.h"
#include "client/media/store/FileStoreFolders.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/files/reading/FileHashes.h"
#include "foundation/runtime/database/DatabaseConnection.h"
#include "foundation/runtime/database/DatabaseDrives.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/system/FileCopies.h"
#include "foundation/runtime/system/Machine.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/system/TemporaryFiles.h"

namespace tarvel::client {
namespace {

namespace fs = std::filesystem;

constexpr const char* MAIN_FILENAME = "client.db";

// ---- the notes. Each is a state and the path of the other folder.

constexpr const char* NOTE_FILENAME = "client_move.txt";
constexpr const char* MOVING_TO = "moving to";      // the whole database is here
constexpr const char* MOVING_FROM = "moving from";  // this is an unfinished copy, unless the other note is MOVED_TO
constexpr const char* MOVED_TO = "moved to";        // the whole database is there

struct Note {
    std::string state;
    fs::path other;
};

void WriteNote(const fs::path& folder, const char* state, const fs::path& other) {
    WriteFile(folder / NOTE_FILENAME, Bytes(fmt::format("{}\n{}", state, other.string())));
}

Note ReadNote(const fs::path& folder) {
    std::ifstream file(folder / NOTE_FILENAME, std::ios::binary);
    std::string state;
    std::getline(file, state);
    return {state, std::string(std::istreambuf_iterator<char>(file), {})};
}

// ---- what moves

// The main file comes first.
std::vector<std::string> FindDatabaseFiles(const fs::path& folder) {
    std::vector<std::string> names;
    if (!fs::exists(folder)) return names;
    for (const auto& entry : fs::directory_iterator(folder)) {
        const std::string name = entry.path().filename();
        if (name.starts_with("client") && name.ends_with(".db") && !entry.is_directory())
            names.insert(name == MAIN_FILENAME ? names.begin() : names.end(), name);
    }
    return names;
}

bool IsPrefixName(const std::string& name) {
    return name.size() == 3 && (name[0] == 'f' || name[0] == 't') &&
           name.find_first_not_of("0123456789abcdef", 1) == std::string::npos;
}

// Relative to the source; none lies inside another. Of a location that is the database folder itself, only the prefix
// folders move.
std::vector<fs::path> FindFoldersToMove(const DatabaseMove& move) {
    std::set<fs::path> portable;
    for (const fs::path& location : move.locations) {
        const fs::path relative = ConvertAbsPathToPortablePath(location, move.source);
        if (relative.is_absolute() || !fs::is_directory(location)) continue;
        if (!PathsAreSame(location, move.source)) {
            portable.insert(relative);
            continue;
        }
        for (const auto& entry : fs::directory_iterator(location)) {
            if (entry.is_directory() && IsPrefixName(entry.path().filename())) portable.insert(entry.path().filename());
        }
    }
    std::vector<fs::path> folders;
    for (const fs::path& path : portable) {
        if (folders.empty() || !PathBeginsWith(path, folders.back())) folders.push_back(path);
    }
    return folders;
}

// Opens a new database there, and once more, as the client does at each start. SQLite cannot do that on many network
// drives, among them those that a file manager has mounted.
void TryDatabase(const fs::path& folder) {
    try {
        const TemporaryDirectory trial = GetTempDir(folder);
        DatabaseConnection connection(trial.path(), "client");
        connection.AddExternalFile("external_trial", "client.trial.db");
        for (const char* change : {"CREATE TABLE external_trial.t (number INTEGER);", "INSERT INTO t VALUES (1);"}) {
            connection.Open();
            connection.sqlite().Execute(change);
            connection.Close();
        }
    } catch (const std::exception&) {
        PrintException();
        throw VetoException(fmt::format(
            "The client's database cannot work in \"{}\"! Many network drives lack what it needs. Please "
            "select another destination, such as a drive that is connected to this computer. The log has the details.",
            folder.string()));
    }
}

uint64_t GetSizeOfFiles(const fs::path& folder) {
    uint64_t size = 0;
    for (const auto& entry : fs::recursive_directory_iterator(folder)) {
        if (!entry.is_symlink() && entry.is_regular_file()) size += entry.file_size();
    }
    return size;
}

void CheckCopy(const fs::path& original, const fs::path& copy) {
    if (!IsCopySound(original, copy))
        throw TarvelException(fmt::format("The copy of {} differs from the original.", original.filename().string()));
}

// Fills the destination without changing the source, and can take back what it has added.
class Copier {
public:
    Copier(const DatabaseMove& move, const ProgressHook& progress)
        : move_(move), progress_(progress), folders_(FindFoldersToMove(move)), names_(FindDatabaseFiles(move.source)) {}

    void CopyAll() {
        for (const fs::path& folder : folders_) {
            MakeFolders(folder.parent_path());
            Copy(folder);
        }
        if (fs::exists(move_.source / SECRETS_KEY_FILENAME)) Copy(SECRETS_KEY_FILENAME);
        SyncDisk(move_.destination);
        CheckFileCopies();

        for (const std::string& name : names_) added_.push_back(move_.destination / name);
        ReplaceDatabaseFiles(
            move_.source, move_.destination, names_, [this](const std::string& name) { progress_("moving " + name); },
            [this](const fs::path& copies) { CheckDatabaseCopies(copies); });
    }

    void RemoveCopies() const {
        std::error_code ignored;
        for (auto path = added_.rbegin(); path != added_.rend(); ++path) fs::remove(*path, ignored);
    }

    // A link is removed, not what it leads to.
    void RemoveOriginals() const {
        for (const std::string& name : names_) {
            for (const char* ending : {"", "-wal", "-shm", "-journal"}) fs::remove(move_.source / (name + ending));
        }
        fs::remove(move_.source / SECRETS_KEY_FILENAME);
        for (const fs::path& folder : folders_) {
            if (!PassesALink(folder.parent_path())) fs::remove_all(move_.source / folder);
        }
    }

private:
    bool PassesALink(const fs::path& relative) const {
        return !relative.empty() && (fs::is_symlink(move_.source / relative) || PassesALink(relative.parent_path()));
    }

    // Makes the folders above a location. One that is a link stays a link, which makes the copying below it needless.
    void MakeFolders(const fs::path& relative) {
        if (relative.empty()) return;
        MakeFolders(relative.parent_path());
        if (fs::is_symlink(move_.source / relative)) return Copy(relative);
        if (fs::create_directory(move_.destination / relative)) added_.push_back(move_.destination / relative);
    }

    void Copy(const fs::path& relative) {
        const fs::path from = move_.source / relative, to = move_.destination / relative;
        const bool is_new = !fs::exists(fs::symlink_status(to));
        if (!is_new && PassesALink(relative) && PathsAreSame(from, to)) return;
        if (is_new) added_.push_back(to);

        if (fs::is_symlink(from)) return fs::create_symlink(GetNewLinkTarget(from), to);
        if (fs::is_directory(from)) {
            // Through a link or a mount. Deleting the originals would delete the copies too.
            if (!is_new && PathsAreSame(from, to))
                throw TarvelException(fmt::format("{} and {} are the same folder.", from.string(), to.string()));
            progress_(fmt::format("moving {}", relative.string()));
            MakePrivateDirectory(to);
            for (const auto& entry : fs::directory_iterator(from)) Copy(relative / entry.path().filename());
            return;
        }
        // Within one disk a second name costs no time and no space.
        std::error_code cannot_link;
        fs::create_hard_link(from, to, cannot_link);
        if (!cannot_link) return;
        CopyFile(from, to, OnDisk::LATER);
        copied_.push_back(relative);
    }

    // The user has put these files elsewhere on purpose, so they stay there, unless they are in a folder that moves.
    fs::path GetNewLinkTarget(const fs::path& link) const {
        const fs::path target = fs::weakly_canonical(link.parent_path() / fs::read_symlink(link));
        const fs::path relative = target.lexically_relative(fs::canonical(move_.source));
        const bool moves =
            std::ranges::any_of(folders_, [&](const fs::path& folder) { return PathBeginsWith(relative, folder); });
        return moves ? move_.destination / relative : target;
    }

    void CheckFileCopies() const {
        fs::path shown_folder;
        for (const fs::path relative : copied_) {
            if (std::exchange(shown_folder, relative.parent_path()) != relative.parent_path())
                progress_(fmt::format("checking {}", shown_folder.string()));
            CheckCopy(move_.source / relative, move_.destination / relative);
        }
    }

    void CheckDatabaseCopies(const fs::path& copies) const {
        for (const std::string& name : names_) {
            progress_("checking " + name);
            CheckCopy(move_.source / name, copies / name);
        }
    }

    const DatabaseMove& move_;
    const ProgressHook& progress_;
    const std::vector<fs::path> folders_;
    const std::vector<std::string> names_;
    std::vector<fs::path> added_;      // each after its folder
    std::vector<std::string> copied_;  // the files that are not hard links, relative to the source
};

void CheckRoom(const DatabaseMove& move, const std::vector<fs::path>& folders, const fs::path& place) {
    const auto drive = GetDriveName(place);
    uint64_t needed = 0;
    // What is on the same disk makes room when it is deleted.
    if (GetDriveName(move.source) != drive) {
        for (const std::string& name : FindDatabaseFiles(move.source)) needed += fs::file_size(move.source / name);
    }
    for (const fs::path& folder : folders) {
        const fs::path path = move.source / folder;
        if (!fs::is_symlink(path) && GetDriveName(path) != drive) needed += GetSizeOfFiles(path);
    }
    if (needed == 0) return;
    needed += TarvelDBSettings().minimum_free_space;
    const uint64_t free = GetFreeSpace(place);
    if (free >= needed) return;
    throw VetoException(fmt::format(
        "The database needs {} in \"{}\", with the room to work in, but there are only {}! Please select another "
        "destination.",
        ToHumanBytes(static_cast<int64_t>(needed)), move.destination.string(),
        ToHumanBytes(static_cast<int64_t>(free))));
}

}  // namespace

void DatabaseMove::Check() const {
    if (PathsAreSame(source, destination)) throw VetoException("That is the same location!");
    if (const auto names = FindDatabaseFiles(destination); !names.empty()) {
        throw VetoException(fmt::format("\"{}\" already holds a database ({})! Please select another destination.",
                                        destination.string(), names.front()));
    }
    const std::vector<fs::path> folders = FindFoldersToMove(*this);
    for (const fs::path& folder : folders) {
        const fs::path old_place = source / folder, new_place = destination / folder;
        if (PathIsSameOrInside(destination, old_place) ||
            (!fs::is_symlink(old_place) && PathIsSameOrInside(new_place, old_place)) ||
            (fs::exists(new_place) && PathIsSameOrInside(source, new_place))) {
            throw VetoException(
                fmt::format("That destination overlaps with \"{}\", which has to be moved! Please select another one.",
                            old_place.string()));
        }
    }
    fs::path place = fs::absolute(destination);
    while (!fs::exists(place)) place = place.parent_path();
    TryDatabase(place);
    CheckRoom(*this, folders, place);
}

void DatabaseMove::Run(const ProgressHook& progress) const {
    std::optional<Copier> copier;
    try {
        Check();
        MakeSureDirectoryExists(destination);
        copier.emplace(*this, progress);
        WriteNote(destination, MOVING_FROM, source);
        LogErrors([this] { WriteNote(source, MOVING_TO, destination); });  // a full disk may be the reason for the move
        copier->CopyAll();
    } catch (const std::exception& error) {
        if (copier) {
            copier->RemoveCopies();
            std::error_code ignored;
            for (const fs::path& folder : {destination, source}) fs::remove(folder / NOTE_FILENAME, ignored);
        }
        throw TarvelException(fmt::format(
            "The database could not be moved. It is still whole in \"{}\", so start the client as before.\n\n{}",
            source.string(), error.what()));
    }

    try {
        RememberDatabaseDrive(destination);
        const bool noted = LogErrors([this] { WriteNote(source, MOVED_TO, destination); });
        fs::remove(destination / NOTE_FILENAME);
        SyncDisk(destination);
        progress("deleting the old files");
        copier->RemoveOriginals();
        if (!noted) WriteNote(source, MOVED_TO, destination);
    } catch (const std::exception& error) {
        throw TarvelException(
            fmt::format("The database is now whole in \"{}\", but \"{}\" could not be cleaned up. From now on, start "
                        "the client with\n\n{}\n\n{}",
                        destination.string(), source.string(), GetLaunchCommand(destination), error.what()));
    }
}

std::string GetLaunchCommand(const fs::path& db_dir) {
    const fs::path program = GetProgramPath();
    return fmt::format(R"("{}" -d="{}")", program.empty() ? "client" : program.string(), db_dir.string());
}

std::optional<DatabaseMoveNotice> FindDatabaseMoveNotice(const fs::path& db_dir) {
    const auto [state, other] = ReadNote(db_dir);
    const auto point_to_other = [&](std::string_view what_happened) {
        return DatabaseMoveNotice{
            fmt::format("{} Your whole database is in \"{}\". Start the client with\n\n{}\n\nIf you do want to use "
                        "\"{}\" again, delete the file {} in it.",
                        what_happened, other.string(), GetLaunchCommand(other), db_dir.string(), NOTE_FILENAME),
            false};
    };

    if (state == MOVED_TO) return point_to_other("The database of this folder was moved.");
    if (state == MOVING_FROM) {
        const Note other_note = ReadNote(other);
        if (other_note.state != MOVED_TO || !PathsAreSame(other_note.other, db_dir))
            return point_to_other("A move of the database to this folder was interrupted.");
        fs::remove(db_dir / NOTE_FILENAME);
    }
    if (state == MOVING_TO) {
        fs::remove(db_dir / NOTE_FILENAME);
        return DatabaseMoveNotice{
            fmt::format("The move of the database to \"{}\" was interrupted. Your whole database is still here, in "
                        "\"{}\". You can delete what was copied, or try the move again.",
                        other.string(), db_dir.string()),
            true};
    }
    return std::nullopt;
}

}  // namespace tarvel::client
