#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <set>

#include "client/core/import_options/FileImportOptions.h"
#include "client/media/db_actions/FileActions.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/files/FileHandling.h"

namespace tarvel::client {

// What an import works with: one for all importers of the client.
struct FileImportTools {
    TarvelDB& db;
    ClientFilesManager& files;
    const ClientOptions& options;
    const LegacyOptionsSnapshot& legacy_options;
};

// Turns one file in a temporary path into a file of the library: every importer of the client ends here.
//
//     auto [status, hash, note] = FileImportJob(tools, temp_path, file_import_options).DoWork();
//
// Owned by its caller for the length of one import, for one thread at a time. Any number of jobs may run at once, also
// for the same file: one then ends as new, the others as redundant.
//
// The caller deletes the temporary file, whatever happened. An original that it was copied from may go once
// TarvelDB::CommitChanges has returned, since bytes without a record are an orphan, and then SyncFile for the stored
// file: a commit does not wait for a drive that gives no answer.
class FileImportJob {
public:
    // Without import options, the user's defaults for interactive imports apply. A BMP is converted to PNG in place.
    FileImportJob(const FileImportTools& tools, std::filesystem::path temp_path,
                  std::shared_ptr<const FileImportOptions> file_import_options = nullptr);

    // The status is one of: successful and new, successful but redundant, deleted. A file that the options refuse is a
    // VetoException; any other error is one of the file, the store or the database. Nothing of the file stays then.
    ImportFileStatus DoWork();

    // Hashes and decodes the file, so that DoWork only has to store and record it. May run on another thread, before
    // DoWork begins. After an error the job must not be used any more.
    void Prepare();

    // ---- the steps of DoWork, for a caller that wants only to know

    ImportFileStatus GenerateHashAndStatus();
    bool IsNewToDB() const;  // whether DoWork would import the file
    void GenerateInfo();
    void CheckIsGoodToImport() const;

    const Hash& GetHash() const { return hashes_.sha256; }
    ImportStatus GetPreImportStatus() const { return pre_import_.status; }
    const FileImportOptions& GetFileImportOptions() const { return *file_import_options_; }
    // These are valid after GenerateInfo.
    const FileInfo& GetFileInfo() const { return info_; }
    Mime GetMime() const { return info_.mime; }
    const std::set<Bytes>& GetPHashes() const { return perceptual_hashes_; }
    const FileHashes& GetExtraHashes() const { return hashes_; }
    int64_t GetFileModifiedTimestamp() const { return modified_timestamp_; }

private:
    ImportFileStatus Store();
    void PubsubContentUpdates();

    const FileImportTools tools_;
    const std::filesystem::path temp_path_;
    const std::shared_ptr<const FileImportOptions> file_import_options_;

    std::optional<FileStamp> stamp_;  // when it was hashed
    FileHashes hashes_;
    ImportFileStatus pre_import_;
    bool has_info_ = false;
    FileInfo info_;
    Bytes thumbnail_bytes_;
    std::set<Bytes> perceptual_hashes_;
    int64_t modified_timestamp_ = 0;
};

}  // namespace tarvel::client
