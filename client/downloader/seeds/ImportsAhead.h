#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/downloader/seeds/ImportContext.h"
#include "client/downloader/seeds/ImportTopics.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel::client {

struct ImportFileStatus;

// Copies, hashes and decodes the files that an importer will come to next, on other processors, while it stores the
// current one. Nothing of them is stored, recorded or shown before their turn. A file that cannot be prepared is simply
// imported then, with the error that it has then.
//
// Owned by the importer and used on its thread.
class ImportsAhead {
public:
    ImportsAhead();
    ~ImportsAhead();

    // How many files all importers together may have in preparation or prepared, so that the disk does not fill up.
    static constexpr const char* SLOT_TYPE = "imports_ahead";
    static constexpr int NUM_SLOTS = 8;

    // Has workers prepare those of the seeds that are unknown and no larger than usual, and forgets all others.
    void Prepare(const FileSeeds& next, const FileImportOptionsPtr& options,
                 const std::optional<std::vector<Mime>>& limited_mimes);

    void WaitFor(const std::string& path) const;  // until the worker that prepares the file is done, if there is one

    // Imports the file if it was prepared, and if neither it nor the options have changed since. Waits for the worker
    // that prepares it. Throws what FileImportJob throws.
    std::optional<ImportFileStatus> Import(const std::string& path, const FileImportOptionsPtr& options);

    void Forget();  // all that was prepared; waits for the workers

private:
    struct Item;
    std::map<std::string, std::unique_ptr<Item>> items_;  // by path
};

}  // namespace tarvel::client
