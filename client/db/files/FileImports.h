#pragma once

#include <string>
#include <utility>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/files/MediaResults.h"
#include "client/db/files/ServiceFiles.h"

namespace tarvel::client {

// Tells importers whether a file is known already, and records new files. Owned by the database and used on its thread.
class FileImports : FamilyTools {
public:
    FileImports(const FamilyTools& tools, FileInbox& inbox, PerceptualHashes& perceptual_hashes, ServiceFiles& files,
                MediaResults& media_results)
        : FamilyTools(tools),
          inbox_(inbox),
          perceptual_hashes_(perceptual_hashes),
          files_(files),
          media_results_(media_results) {}

    void ServeActions(ActionHandlers& actions);

    ImportFileStatus GetHashIdStatus(HashId hash_id, const std::string& prefix = "");
    // Changes nothing for a file that is held already.
    std::pair<ImportStatus, std::string> ImportFile(const std::shared_ptr<const ImportedFile>& file);

private:
    ImportFileStatus GetHashStatus(const std::string& hash_type, const Bytes& hash, const std::string& prefix);
    std::vector<ImportFileStatus> GetURLStatuses(const std::string& url);
    void Record(HashId hash_id, const ImportedFile& file);
    std::optional<int64_t> GetTimeIn(const ServiceKey& service_key, HashId hash_id);
    bool IsMissing(HashId hash_id, const Hash& hash);

    FileInbox& inbox_;
    PerceptualHashes& perceptual_hashes_;
    ServiceFiles& files_;
    MediaResults& media_results_;
};

}  // namespace tarvel::client
