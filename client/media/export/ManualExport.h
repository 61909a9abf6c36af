#pragma once

#include <functional>
#include <memory>

#include "client/media/export/ExportPaths.h"
#include "foundation/base/model/Keys.h"

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

class ClientFilesManager;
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

    // Exports the files in order, up to the first failure, and then deletes those that were exported, if that is
    // wanted. Returns the message of that failure. `report` gets "3/10" and "deleting".
    std::optional<std::string> Run(TarvelDB& db, ClientFilesManager& store, const TagRules& rules,
                                   const std::function<void(const std::string&)>& report);

private:
    void ExportFile(const File& file, ClientFilesManager& store, const TagRules& rules);
    void WriteTextFile(const MediaResult& media, const std::filesystem::path& destination, const TagRules& rules) const;
};

}  // namespace tarvel::client
