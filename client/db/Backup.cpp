#include "client/db/Backup.h"

#include "client/media/MaintenanceActions.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/HumanTexts.h"
#include "foundation/base/Print.h"
#include "foundation/runtime/FileCopies.h"
#include "foundation/runtime/FileTrees.h"

namespace tarvel::client {

namespace {

namespace fs = std::filesystem;

constexpr const char* FILES_FOLDER = "client_files";

std::string DescribeErrors(int number) {
    return "backup finished with " + ToHumanInt(number) + (number == 1 ? " error" : " errors");
}

// With its journal, if a crash has left one: only together they hold all that was saved.
void MoveAside(const fs::path& path) {
    std::string old = path.string() + ".old";
    for (int number = 2; fs::exists(old); ++number) old = path.string() + ".old" + std::to_string(number);
    for (const char* ending : {"", "-wal", "-journal"}) {
        if (fs::exists(path.string() + ending)) fs::rename(path.string() + ending, old + ending);
    }
    fs::remove(path.string() + "-shm");
}

}  // namespace

void Backup::ServeActions(ActionHandlers& actions) {
    actions.Serve(backup, &Backup::Make, this);
}

void Backup::Make(const fs::path& folder) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_title, "backing up db");
    job_key->SetVariable(popup_text_1, "closing db");
    publisher_.pub(modal_message, job_key);
    connection_.Close();  // opened again for the next job
    std::string result;
    try {
        result = Copy(folder, *job_key);
    } catch (const std::exception&) {
        ShowException(std::current_exception());
        result = DescribeErrors(1);
    }
    job_key->SetVariable(popup_text_1, result);
    job_key->Finish();
}

std::string Backup::Copy(const fs::path& folder, JobKey& job_key) {
    if (job_key.IsCancelled()) return "backup cancelled";
    const fs::path& db_dir = connection_.GetFolder();
    fs::create_directories(folder);
    if (fs::equivalent(folder, db_dir)) throw TarvelException("A database cannot be its own backup!");
    std::vector<std::string> names;
    for (const fs::path& path : connection_.GetPaths()) names.push_back(path.filename());
    ReplaceDatabaseFiles(db_dir, folder, names,
                         [&](const std::string& name) { job_key.SetVariable(popup_text_1, "copying " + name); });

    if (job_key.IsCancelled()) return "backup cancelled";
    if (!fs::exists(db_dir / FILES_FOLDER)) return "backup complete!";
    MirrorResult files = MirrorTree(
        db_dir / FILES_FOLDER, folder / FILES_FOLDER,
        [&](std::string_view text) { job_key.SetVariable(popup_text_1, std::string(text)); },
        [&] { return job_key.IsCancelled(); });
    if (files.cancelled) return "backup cancelled";
    return files.failures > 0 ? DescribeErrors(files.failures) : "backup complete!";
}

void Backup::Check(const fs::path& folder) const {
    for (const char* name : {"client.db", "client.master.db"}) {
        if (!fs::is_regular_file(folder / name)) {
            throw TarvelException("There is no backup in " + folder.string() + ": it has no " + name +
                                  ". Nothing was changed.");
        }
    }
    if (fs::equivalent(folder, connection_.GetFolder())) throw TarvelException("A database cannot be its own backup!");
}

void Backup::Restore(const fs::path& folder) {
    Check(folder);
    const fs::path& db_dir = connection_.GetFolder();
    std::vector<std::string> names;
    std::vector<fs::path> missing;
    for (const fs::path& path : connection_.GetPaths()) {
        if (fs::exists(folder / path.filename())) {
            names.push_back(path.filename());
        } else {
            missing.push_back(path);
        }
    }
    ReplaceDatabaseFiles(folder, db_dir, names);
    for (const fs::path& path : missing) MoveAside(path);
    if (fs::exists(folder / FILES_FOLDER) && !MirrorTree(folder / FILES_FOLDER, db_dir / FILES_FOLDER)) {
        throw TarvelException("The database was restored, but not all of its files could be copied from " +
                              folder.string() + ".");
    }
}

}  // namespace tarvel::client
