#include "client/gui/manage/files/LocalFileScanner.h"

#include <algorithm>
#include <chrono>

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/media/store/FilePaths.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/FileHandling.h"
#include "foundation/runtime/system/Paths.h"
#include "foundation/runtime/threads/ThreadShutdown.h"
#include "foundation/runtime/threads/Workers.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr size_t MAX_NAMED = 20;  // of the files that are left out

using Counter = int64_t ScanCounts::*;

int64_t GetModifiedTime(const fs::path& path) {
    const auto time = std::chrono::file_clock::to_sys(fs::last_write_time(path));
    return std::chrono::floor<std::chrono::seconds>(time).time_since_epoch().count();
}

// Fills in what else is known of the file, and returns the counter that the file belongs to.
Counter Examine(const fs::path& path, ScannedFile& file) {
    if (path.filename() == "Thumbs.db" || path.filename() == "thumbs.db") return &ScanCounts::unsupported;
    // After a rescue or from a backup, users import the file store's folders, where thumbnails lie beside the
    // originals.
    if (path.extension() == ".thumbnail") return &ScanCounts::unsupported;
    file.size = static_cast<int64_t>(fs::file_size(path));  // throws for pipes and devices, which are never opened
    if (!PathIsFreeToImport(path)) return &ScanCounts::inaccessible;
    if (file.size == 0) {
        Print(fmt::format("Empty file: {}", file.path));
        return &ScanCounts::empty;
    }
    file.modified = GetModifiedTime(path);
    file.mime = GetMime(path);
    if (Contains(ALLOWED_MIMES, file.mime)) return &ScanCounts::good;
    Print(fmt::format("Unparsable file: {}", file.path));
    return &ScanCounts::unsupported;
}

// Returns the path without links to folders. Those that the listing then finds were not chosen by the user, and an
// import deletes no originals behind them.
fs::path ResolveFolder(const fs::path& path) {
    std::error_code error;
    const fs::path resolved = fs::is_directory(path, error)
                                  ? fs::canonical(path, error)
                                  : fs::canonical(path.parent_path(), error) / path.filename();
    return error ? path : resolved;
}

// An import reads the tags of "a.jpg" from "a.jpg.txt".
bool HoldsTagsOfNeighbour(const fs::path& path) {
    std::error_code ignored;
    return path.extension() == ".txt" && fs::is_regular_file(fs::path(path).replace_extension(), ignored);
}

}  // namespace

std::string ScanCounts::GetText() const {
    if (done == 0) return last_paths_were_empty ? "no files were found there." : "waiting for paths to parse.";

    std::vector<std::string> problems;
    auto add = [&](int64_t count, std::string_view what) {
        if (count > 0) problems.push_back(fmt::format("{} {}", ToHumanInt(count), what));
    };
    add(empty, empty == 1 ? "was empty" : "were empty");
    add(hidden, hidden == 1 ? "was hidden" : "were hidden");
    add(unsupported, "had unsupported file types");
    add(inaccessible,
        fmt::format("{} inaccessible (maybe in use by another process)", inaccessible == 1 ? "was" : "were"));

    const std::string how_many = good == 0 ? fmt::format("none of the {}", ToHumanInt(GetTotal()))
                                           : ConvertValueRangeToPrettyString(good, GetTotal());
    const char* link = good == 0 ? ": " : ", but ";
    return fmt::format("{} files parsed successfully{}{}.{}", how_many, problems.empty() ? "" : link,
                       JoinTexts(problems, " and "),
                       last_paths_were_empty ? " No files were found in what was added last." : "");
}

bool LocalFileScanner::AddPaths(Paths paths) {
    Lock lock(lock_);
    if (order_ == Order::CANCEL) return false;
    if (!paths.empty()) batches_.push_back(std::move(paths));
    StartIfNeeded();
    return true;
}

void LocalFileScanner::PausePlay() {
    Lock lock(lock_);
    if (order_ != Order::CANCEL) order_ = order_ == Order::PAUSE ? Order::WORK : Order::PAUSE;
    StartIfNeeded();
}

void LocalFileScanner::Cancel() {
    Lock lock(lock_);
    order_ = Order::CANCEL;
    if (!working_) FinishCancel();
}

LocalFileScanner::Update LocalFileScanner::TakeUpdate() {
    Lock lock(lock_);
    counts_.waiting = std::ssize(paths_);
    return {.new_files = std::exchange(accepted_, {}),
            .counts = counts_,
            .left_out = left_out_,
            .work_to_do = working_ || HasWork(),
            .paused = order_ == Order::PAUSE,
            .working = working_};
}

void LocalFileScanner::StartIfNeeded() {
    if (working_ || order_ == Order::PAUSE || !HasWork()) return;
    workers_.CallToThreadLongRunning("parse importable paths",
                                     [self = shared_from_this()] { self->THREADParseImportablePaths(); });
    working_ = true;
}

void LocalFileScanner::FinishCancel() {
    batches_.clear();
    paths_.clear();
    order_ = Order::WORK;
}

void LocalFileScanner::THREADParseImportablePaths() {
    while (DoStep()) CheckIfThreadShuttingDown();
}

// Expands one batch or checks one file. Returns false when the worker is to end.
bool LocalFileScanner::DoStep() {
    Paths batch;
    fs::path path;
    {
        Lock lock(lock_);
        if (order_ == Order::CANCEL) FinishCancel();
        if (!HasWork()) order_ = Order::WORK;  // a pause ends with the work
        working_ = HasWork() && order_ == Order::WORK;
        if (!working_) return false;
        if (!batches_.empty()) {
            batch = std::move(batches_.front());
            batches_.pop_front();
        } else {
            path = paths_.front();
        }
    }
    if (batch.empty()) {
        Check(path);
    } else {
        ReportErrors([&] { Expand(std::move(batch)); });
    }
    return true;
}

void LocalFileScanner::Expand(Paths batch) {
    for (fs::path& path : batch) path = ResolveFolder(path);
    Paths hidden;
    Paths files = GetAllFilePaths(batch, options_.GetBoolean("do_human_sort_on_hdd_file_import_paths"), &hidden);
    std::erase_if(files, HoldsTagsOfNeighbour);
    for (const fs::path& path : hidden) Print(fmt::format("Hidden: {}", path.string()));
    Lock lock(lock_);
    counts_.done += std::ssize(hidden);
    counts_.hidden += std::ssize(hidden);
    counts_.last_paths_were_empty = files.empty() && hidden.empty();
    paths_.insert(paths_.end(), std::make_move_iterator(files.begin()), std::make_move_iterator(files.end()));
}

// The path is the first of paths_.
void LocalFileScanner::Check(const fs::path& path) {
    ScannedFile file{.path = path.string()};
    Counter counter = &ScanCounts::inaccessible;
    try {
        counter = Examine(path, file);
    } catch (const ShutdownException&) {
        throw;
    } catch (const std::exception& error) {
        Print(fmt::format("Could not examine {}: {}", file.path, error.what()));
    }

    Lock lock(lock_);
    paths_.pop_front();
    ++counts_.done;
    ++(counts_.*counter);
    if (counter == &ScanCounts::good) {
        accepted_.push_back(std::move(file));
        return;
    }
    // A phone or an archive may bring a text file beside each picture, which would hide all others.
    const auto is_alike = [&](const fs::path& other) { return other.extension() == path.extension(); };
    const bool is_known = counter == &ScanCounts::unsupported && std::ranges::any_of(left_out_, is_alike);
    if (!is_known && left_out_.size() < MAX_NAMED) left_out_.push_back(path.filename().string());
}

}  // namespace tarvel::client
