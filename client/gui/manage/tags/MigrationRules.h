#pragma once

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/core/services/KnownServices.h"
#include "client/core/tags/TagFilter.h"
#include "client/media/migration/MigrationJob.h"
#include "foundation/files/tag_archives/TarvelTagArchive.h"

// The rules of MigrateTagsPanel, without windows. Failures are VetoExceptions with a message for the user.
namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

// What the user has set up.
struct MigrationPlan {
    // A tag service, or else an archive file, whose path is empty until it is chosen.
    struct End {
        std::optional<KnownService> service = {};
        std::filesystem::path archive_path = {};

        std::string GetName() const { return service ? service->name : archive_path.filename().string(); }
    };

    ContentType content_type = CONTENT_TYPE_MAPPINGS;
    End source = {};
    End destination = {};
    std::set<ContentStatus> statuses = {CONTENT_STATUS_CURRENT};
    ContentUpdateAction action = CONTENT_UPDATE_ADD;

    // For mappings.
    KnownService file_service = {};
    std::optional<std::set<Hash>> hashes = {};
    TagFilter tag_filter = {};
    HashType archive_hash_type = HASH_TYPE_SHA256;  // of a destination archive

    // For siblings and parents.
    TagFilter left_filter = {};
    TagFilter right_filter = {};

    // The actions that would change something at the destination.
    std::vector<ContentUpdateAction> GetPossibleActions() const;
    void Check() const;  // both ends are chosen, and are not the same file
    std::string GetTitle() const;
    MigrationJob MakeJob(TarvelDB& db, Publisher& publisher) const;
};

std::string GetMigrationStatusesText(const std::set<ContentStatus>& statuses);

// Both open the file, so they are for a worker. They return the hash type of a tag archive. A destination may be a new
// file, or an archive that cannot tell its hash type yet.
std::optional<HashType> CheckSourceArchive(const std::filesystem::path& path, ContentType content_type);
std::optional<HashType> CheckDestinationArchive(const std::filesystem::path& path, ContentType content_type);

}  // namespace tarvel::client
