#include "client/media/FileRebalancer.h"

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <unistd.h>
#include <vector>

#include "client/media/ClientFilesManager.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/Print.h"
#include "foundation/runtime/FileCopies.h"
#include "foundation/runtime/FileTrees.h"
#include "foundation/runtime/Paths.h"
#include "foundation/runtime/ThreadShutdown.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr double PREFIX_WEIGHT = 1.0 / 256;
constexpr double CANCEL_CHECK_PERIOD = 1;  // seconds

// Of files only.
std::vector<fs::path> ListNames(const fs::path& folder) {
    std::vector<fs::path> names;
    for (const auto& entry : fs::directory_iterator(folder)) {
        if (entry.is_regular_file()) names.push_back(entry.path().filename());
    }
    return names;
}

// What a move copies before the store is locked.
class EarlyCopies {
public:
    EarlyCopies(fs::path source, fs::path destination, JobKey& job_key)
        : source_(std::move(source)), destination_(std::move(destination)), job_key_(job_key) {}

    // False when the user cancels.
    bool Make() {
        MakeSureDirectoryExists(destination_);
        if (fs::equivalent(source_, destination_)) return true;  // its copies would be the files themselves
        for (const fs::path& name : ListNames(source_)) {
            if (job_key_.IsCancelled()) return false;
            try {
                Copy(name);
            } catch (const std::exception&) {
                if (fs::exists(source_ / name)) throw;  // or else it was just deleted
            }
        }
        if (!names_.empty()) SyncDisk(destination_);
        return true;
    }

    // With the store locked: files that were deleted meanwhile must not come back, and others are new or were replaced.
    // Throws when either drive is not there.
    void CatchUp() {
        if (fs::equivalent(source_, destination_)) return;
        if (!fs::exists(destination_)) throw DirectoryMissingException(destination_.string() + " was not found!");
        std::set<fs::path> deleted = names_;
        for (const fs::path& name : ListNames(source_)) {
            deleted.erase(name);
            const auto stamp = stamps_.find(name);
            if (stamp == stamps_.end() || stamp->second != FileStamp(source_ / name)) Copy(name);
        }
        for (const fs::path& name : deleted) fs::remove(destination_ / name);
    }

    // Only while it is certain that the database names the source, and will go on doing so.
    void Undo() {
        std::error_code error;
        for (const fs::path& name : names_) {
            if (fs::exists(source_ / name, error)) fs::remove(destination_ / name, error);
        }
        if (!fs::equivalent(source_, destination_, error)) rmdir(destination_.c_str());  // if it is empty
    }

private:
    void Copy(const fs::path& name) {
        const fs::path original = source_ / name, copy = destination_ / name;
        const FileStamp stamp(original);
        // Left by an earlier move that lost power, perhaps before all of it was on the disk. Or the better one.
        if (IsSoundStoredFile(copy)) {
            if (!IsSoundStoredFile(original)) CopyFile(copy, original);
        } else if (!fs::exists(copy) || !fs::equivalent(original, copy)) {
            names_.insert(name);
            CopyFile(original, copy, OnDisk::LATER);
        }
        stamps_.insert_or_assign(name, stamp);
    }

    const fs::path source_;
    const fs::path destination_;
    JobKey& job_key_;
    std::set<fs::path> names_;              // of the copies that it has made
    std::map<fs::path, FileStamp> stamps_;  // of the originals that are in both places
};

}  // namespace

std::optional<FolderMove> FindRebalanceMove(const FileStoreFolders& folders, const IdealLocations& ideal) {
    double sum = 0;
    for (const auto& [location, weight] : ideal.weights) sum += weight;
    if (sum <= 0) return std::nullopt;

    std::map<fs::path, double> current;
    std::vector<std::string> file_prefixes;
    for (const auto& [prefix, location] : folders.GetLocations()) {
        if (!prefix.starts_with('f')) continue;
        current[location] += PREFIX_WEIGHT;
        file_prefixes.push_back(prefix);
    }
    std::map<fs::path, double> wanted;
    for (const auto& [location, weight] : current) wanted[location] = 0;
    for (const auto& [location, weight] : ideal.weights) wanted[location] = weight / sum;

    std::optional<fs::path> overweight, underweight;
    for (const auto& [location, weight] : wanted) {
        const auto used = current.find(location);
        if (used == current.end() || used->second < weight) {
            if (!underweight && weight > 0) underweight = location;
        } else if (used->second >= weight + PREFIX_WEIGHT) {
            if (!overweight) overweight = location;
        }
    }
    if (overweight && underweight) {
        std::ranges::shuffle(file_prefixes, std::mt19937(std::random_device()()));
        for (const std::string& prefix : file_prefixes) {
            if (folders.GetLocation(prefix) == *overweight) return FolderMove{prefix, *overweight, *underweight};
        }
    }

    for (const auto& [prefix, location] : folders.GetLocations()) {
        if (!prefix.starts_with('t')) continue;
        const fs::path& right =
            ideal.thumbnail_override ? *ideal.thumbnail_override : folders.GetLocation("f" + prefix.substr(1));
        if (location != right) return FolderMove{prefix, location, right};
    }
    return std::nullopt;
}

void FileRebalancer::Run() {
    struct End {
        JobKey& job_key;
        ~End() {
            job_key.SetVariable(popup_text_1, "done!");
            job_key.DeleteVariable(popup_gauge_1);
            job_key.Finish();
            job_key.Delete();
        }
    } end{*job_key_};

    if (files_.bad_error_) {
        files_.host_.ShowMessageAndWait(
            "Error",
            "A serious file error has previously occurred during this session, so further file moving will not be "
            "reattempted. Please restart the client before trying again.");
        return;
    }
    // One run would take the files that the other has moved for its own spare copies.
    if (files_.rebalancing_.exchange(true)) throw TarvelException("Files are being moved already!");
    struct Turn {
        std::atomic<bool>& taken;
        ~Turn() { taken = false; }
    } turn{files_.rebalancing_};
    files_.WaitAfterSleep();

    while (!job_key_->IsCancelled()) {
        const auto move = FindRebalanceMove(*files_.folders_.Load(), files_.db_.Read(ideal_client_files_locations));
        if (!move) break;
        Show("Moving '" + move->prefix + "' from " + move->source.string() + " to " + move->destination.string());
        Move(*move);
    }
    while (!job_key_->IsCancelled()) {
        const auto recovery = FindRecovery();
        if (!recovery) break;
        Show("Recovering '" + recovery->prefix + "' from " + recovery->source.string() + " to " +
             recovery->destination.string());
        Recover(*recovery);
    }
}

void FileRebalancer::Show(const std::string& text) {
    Print(text);
    job_key_->SetVariable(popup_text_1, text);
}

void FileRebalancer::Move(const FolderMove& move) {
    const auto folders = files_.folders_.Load();
    folders->CheckFolderExists(move.prefix);
    // What went under the mount point of an unplugged drive would be hidden once that is back.
    for (const auto& [prefix, location] : folders->GetLocations()) {
        if (location != move.destination) continue;
        folders->CheckFolderExists(prefix);
        break;
    }
    EarlyCopies copies(move.source / move.prefix, move.destination / move.prefix, *job_key_);
    bool handed_over = false;
    try {
        if (!copies.Make()) {
            copies.Undo();
            return;
        }
        // The database finishes the move, on its own thread, so that no other job of it sees the files in between. The
        // store is locked until then, and windows wait for it: not while the database has anything else to do.
        while (!files_.db_.WaitUntilIdle(CANCEL_CHECK_PERIOD)) {
            CheckIfThreadShuttingDown();
            if (!job_key_->IsCancelled()) continue;
            copies.Undo();
            return;
        }
        FileRWLock::Write lock(files_.lock_);
        folders->CheckFolderExists(move.prefix);  // the files of an unplugged drive are not deleted ones
        copies.CatchUp();
        handed_over = true;
        files_.db_.WriteSynchronous(relocate_client_files, move.prefix, move.source, move.destination);
        // Without asking: the old folder is gone, whether or not the database can still answer.
        FileStoreFolders::Locations locations = folders->GetLocations();
        locations[move.prefix] = move.destination;
        files_.folders_.Store(std::make_shared<FileStoreFolders>(std::move(locations)));
    } catch (...) {
        // When the client ends, the database may still be at it and about to delete the originals. It does not answer
        // then, and the copies stay.
        if (handed_over) files_.ReadFolders();
        if (files_.folders_.Load()->GetLocation(move.prefix) == move.source) copies.Undo();
        throw;
    }
}

// A folder that lies in a location where it does not belong: left by a failure, or put there by the user.
std::optional<FolderMove> FileRebalancer::FindRecovery() const {
    const auto folders = files_.folders_.Load();
    std::set<fs::path> locations;
    for (const auto& [prefix, location] : folders->GetLocations()) locations.insert(location);
    for (const fs::path& location : locations) {
        for (const auto& [prefix, right] : folders->GetLocations()) {
            if (location == right || !fs::exists(location / prefix)) continue;
            if (fs::equivalent(location / prefix, right / prefix)) continue;
            return FolderMove{prefix, location, right};
        }
    }
    return std::nullopt;
}

void FileRebalancer::Recover(const FolderMove& recovery) {
    const fs::path source = recovery.source / recovery.prefix;
    const fs::path destination = recovery.destination / recovery.prefix;
    // Where both have a file, a sound one gets the right place. When neither is, both stay. False when cancelled.
    const auto settle_conflicts = [&] {
        for (const fs::path& name : ListNames(source)) {
            if (job_key_->IsCancelled()) return false;
            const fs::path stray = source / name, kept = destination / name;
            if (!fs::exists(kept) || fs::equivalent(stray, kept)) continue;
            const bool is_thumbnail = recovery.prefix.starts_with('t');
            if (!is_thumbnail && !IsSoundStoredFile(kept)) {
                CopyFile(stray, IsSoundStoredFile(stray) ? kept : AppendPathUntilNoConflicts(kept));
            }
            fs::remove(stray);
        }
        return true;
    };
    if (!settle_conflicts()) return;
    FileRWLock::Write lock(files_.lock_);
    // Or a new folder with these few files would stand in for that of an unplugged drive.
    files_.folders_.Load()->CheckFolderExists(recovery.prefix);
    if (settle_conflicts()) MergeTree(source, destination);  // once more, for files imported meanwhile
}

}  // namespace tarvel::client
