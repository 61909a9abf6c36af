#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "foundation/base/Bytes.h"

struct stat;

namespace tarvel {

// Copying and moving single files so that nothing is lost when the disk is full, a step fails or the power goes: a
// destination holds its old content or the whole new one, and a source is deleted only when its copy is on the disk.
// Any thread may call these; two calls for one destination are the callers' affair.

enum class OnDisk {
    NOW,    // the copy is on the disk when the call returns
    LATER,  // the caller copies many files and calls SyncDisk after them
    SOON,   // the same, but the disk begins at once, so that a slow one is not far behind
};

// Copies content, and times and permissions where the drive allows that. Throws when that fails; the destination is
// then as it was.
void CopyFile(const std::filesystem::path& source, const std::filesystem::path& destination, OnDisk when = OnDisk::NOW);

// Atomically replaces the file by this content, readable by its owner only. Throws on failure, and the file is then
// unchanged.
void WriteFile(const std::filesystem::path& destination, const Bytes& content, OnDisk when = OnDisk::NOW);

// Gives a file these permissions and times, where its drive allows that. Close it first: some network drives then set
// its time to now.
void SetModeAndTimes(const std::filesystem::path& path, const struct stat& status);

// Returns when the file and its name are on the disk. Throws when the disk fails to write it, which it tells once only.
void SyncFile(const std::filesystem::path& path);

// Flushes the file system that holds this folder. Throws when that fails.
void SyncDisk(const std::filesystem::path& folder);

// Compares times in whole seconds, or as a FAT drive keeps those of a copy. Returns false when either path is not a
// file.
bool HaveSameSizeAndTime(const std::filesystem::path& source, const std::filesystem::path& destination);

// Whether the destination needs no new copy of the source: it has the same size and time. The times may also differ by
// exactly one hour, since FAT drives shift theirs with summer time. On a drive that belongs to another user, which
// refuses to set the time, it may have been written since the source last changed instead.
bool IsUpToDate(const std::filesystem::path& source, const std::filesystem::path& destination);

// CopyFile, unless the destination is up to date. A failure is shown and gives false.
bool MirrorFile(const std::filesystem::path& source, const std::filesystem::path& destination,
                OnDisk when = OnDisk::NOW);

// Puts copies of database files that belong together into another folder: all of them, or none when one cannot be
// copied, or the check throws that is given the folder of the copies. They replace those there whatever their size and
// time, which a damaged file keeps. The journals of a replaced file go, since they would damage the new one; those
// beside a copied file come with it, since they belong to its content. The copies are their owner's alone. The
// main file is named first. Both databases must be closed. Throws.
void ReplaceDatabaseFiles(const std::filesystem::path& source_folder, const std::filesystem::path& destination_folder,
                          const std::vector<std::string>& names,
                          const std::function<void(const std::string& name)>& progress = {},
                          const std::function<void(const std::filesystem::path& copies)>& check = {});

// Completes an interrupted replacement of the database files. Call it before anything opens or copies them. Throws on
// failure.
void FinishReplacingDatabaseFiles(const std::filesystem::path& main_path);
// Deletes the partial copies that a killed replacement left. Do not call it while a replacement runs.
void DeleteUnfinishedDatabaseCopies(const std::filesystem::path& main_path);

// Moves a file onto the destination, to another disk too. A source that has the destination's size and time counts as
// moved and is deleted; when both names mean one file, nothing happens. A failure is shown and gives false.
bool MergeFile(const std::filesystem::path& source, const std::filesystem::path& destination);

// The first half of MergeFile, for callers that move many files: the destination gets the file, and the source stays
// where the disk allows it, so that all sources can go together. Throws when it fails.
enum class MergedSource {
    SPARE,           // to be deleted after SyncDisk
    IS_DESTINATION,  // both names mean one file
    GONE,
};
MergedSource StartMergeFile(const std::filesystem::path& source, const std::filesystem::path& destination);

}  // namespace tarvel
