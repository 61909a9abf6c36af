#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/media/results/MediaResult.h"

// The ways in which some files can be deleted, and the content updates of each.

namespace tarvel::client {

struct DeleteChoice {
    enum Kind {
        FROM_SERVICE,     // "my files", the trash or a file repository
        PHYSICAL_DELETE,  // from "my files" and from the trash
        CLEAR_DELETE,     // the same, without a deletion record
    };

    Kind kind;
    ServiceKey service_key;
    std::vector<Hash> hashes;
    std::string text;
    bool overfills_trash = false;

    bool SendsToTrash() const { return kind == FROM_SERVICE && service_key == LOCAL_FILE_SERVICE_KEY; }
    bool TakesReason() const { return SendsToTrash() || kind == PHYSICAL_DELETE; }
    bool CanBeTakenBack() const { return SendsToTrash() && !overfills_trash; }
};

struct DeleteJobs {
    bool involves_physical_delete = false;
    std::vector<ServiceKeysToContentUpdates> jobs;  // to be written in this order
    bool commit_at_once = false;                    // much work of the user, which a power cut should not cost
};

// Without a suggested service, the choices of all local services. The first choice is the default one.
std::vector<DeleteChoice> GetDeleteChoices(const std::vector<MediaResultPtr>& files,
                                           const std::optional<ServiceKey>& suggested_service_key, bool advanced);
// What to add to a question that sends files to the trash, if those of "my files" are more than it may hold: it would
// delete the rest of them for good.
std::string GetTrashWarning(const std::vector<MediaResultPtr>& files, std::optional<int64_t> trash_max_megabytes);
DeleteJobs MakeDeleteJobs(const DeleteChoice& choice, const std::string& reason);

}  // namespace tarvel::client
