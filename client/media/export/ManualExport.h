#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>

#include "client/media/export/ExportPaths.h"
#include "client/media/export/ExportSafety.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/model/Keys.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

class TagRules;

// The work of the export window: a value that it fills in and hands to a worker.
struct ManualExport {
    // Names leave room for ".txt", so that the text file of the longest name can still be made.
    static constexpr size_t MAX_FILE_NAME_BYTES = MAX_NAME_BYTES - 4;

    struct File {
        size_t index;  // from 0, as the window numbers it
        std::shared_ptr<const MediaResult> media;
        std::filesystem::path destination;  // taken in `paths`; empty if no name could be made
    };

    ExportPaths paths;
    std::vector<File> files = {};
    std::vector<ServiceKey> txt_tag_service_keys = {};  // whose tags go into a text file beside each file
    bool symlinks = false;                              // ignored when deleting
    bool delete_afterwards = false;

    struct Tools {
        TarvelDB& db;
        ClientFilesManager& store;
        const ClientOptions& options;
        const TagRules& rules;
    };

    // Asked once, before anything is written, if other files are at the destinations. Where they may not be replaced,
    // the new files get free names, as they always do when deleting or making links. What it throws ends the export.
    using MayReplace = std::function<bool(const std::set<std::filesystem::path>& other_files)>;

    // Exports the files in order, up to the first failure, and then deletes those that were exported, if that is
    // wanted. Returns the message of that failure. `report` gets "checking", "3/10", and then "deleting" or "writing to
    // the drive".
    std::optional<std::string> Run(const Tools& tools, const MayReplace& may_replace,
                                   const std::function<void(const std::string&)>& report);

private:
    using Path = std::filesystem::path;

    // What belongs at a destination: the file, and its tags in a text file beside it.
    struct Content {
        Path stored_file;
        Hash hash;
        std::optional<Bytes> tags;
    };

    // What the export found at its destinations before it wrote anything.
    struct Found {
        std::set<Path> replaceable;        // the user has agreed to that
        std::map<Path, FileStamp> copies;  // so that large ones are read only once
    };

    Content ReadContent(const MediaResult& media, const Tools& tools) const;
    // The files and folders that are in the export's way there, not counting copies of the same content.
    std::set<Path> FindOthers(const Path& destination, const Content& content, std::map<Path, FileStamp>& copies) const;
    Found AskAboutOtherFiles(const Tools& tools, const MayReplace& may_replace);
    ExportedFile ExportFile(const File& file, const Tools& tools, Found& found);
};

}  // namespace tarvel::client
