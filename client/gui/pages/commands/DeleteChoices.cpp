#include "client/gui/pages/commands/DeleteChoices.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Collections.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

// Short database jobs keep the client responsive while many files are deleted.
constexpr size_t CHUNK_SIZE = 64;

}  // namespace

std::vector<DeleteChoice> GetDeleteChoices(const std::vector<MediaResultPtr>& files,
                                           const std::optional<ServiceKey>& suggested_service_key, bool advanced) {
    std::vector<DeleteChoice> choices;
    auto offer = [&](DeleteChoice::Kind kind, const ServiceKey& service_key, std::string_view question) {
        std::vector<Hash> hashes;
        for (const MediaResultPtr& file : files) {
            if (file->GetLocationsManager()->current.contains(service_key)) hashes.push_back(file->GetHash());
        }
        if (hashes.empty()) return;
        const std::string these =
            hashes.size() == 1 ? "this file" : fmt::format("these {} files", ToHumanInt(std::ssize(hashes)));
        choices.push_back({kind, service_key, std::move(hashes), fmt::format(fmt::runtime(question), these)});
    };

    std::vector<ServiceKey> candidates = {LOCAL_FILE_SERVICE_KEY, TRASH_SERVICE_KEY, COMBINED_LOCAL_FILE_SERVICE_KEY};
    if (suggested_service_key) candidates = {*suggested_service_key};
    for (const ServiceKey& service_key : candidates) {
        if (service_key == LOCAL_FILE_SERVICE_KEY) {
            offer(DeleteChoice::FROM_SERVICE, service_key, "Send {} to the trash?");
        } else if (service_key == TRASH_SERVICE_KEY) {
            offer(DeleteChoice::FROM_SERVICE, service_key, "Permanently delete {}?");
        } else if (service_key != COMBINED_LOCAL_FILE_SERVICE_KEY) {
            offer(DeleteChoice::FROM_SERVICE, service_key, "Admin-delete {}?");
        } else if (std::ranges::any_of(choices, &DeleteChoice::SendsToTrash)) {
            offer(DeleteChoice::PHYSICAL_DELETE, service_key, "Permanently delete {}?");
        }
    }
    if (advanced) {
        offer(DeleteChoice::CLEAR_DELETE, COMBINED_LOCAL_FILE_SERVICE_KEY,
              "Permanently delete {} and do not save a deletion record?");
    }
    return choices;
}

std::string GetTrashWarning(const std::vector<MediaResultPtr>& files, std::optional<int64_t> trash_max_megabytes) {
    if (!trash_max_megabytes) return {};
    int64_t size = 0;
    for (const MediaResultPtr& file : files) {
        if (file->GetLocationsManager()->current.contains(LOCAL_FILE_SERVICE_KEY)) size += file->GetSize().value_or(0);
    }
    const int64_t max_size = *trash_max_megabytes << 20;
    if (size <= max_size) return {};
    return fmt::format("\n\nThe trash holds {}; the rest will be deleted within the hour.", ToHumanBytes(max_size));
}

DeleteJobs MakeDeleteJobs(const DeleteChoice& choice, const std::string& reason) {
    std::vector<Hashes> chunks;
    for (const auto& chunk : SplitListIntoChunks(choice.hashes, CHUNK_SIZE))
        chunks.emplace_back(chunk.begin(), chunk.end());

    DeleteJobs result;
    auto add = [&](const ServiceKey& service_key, ContentUpdate update) {
        result.jobs.push_back({{service_key, {std::move(update)}}});
    };
    auto delete_from = [&](const ServiceKey& service_key, const std::optional<std::string>& why) {
        for (const Hashes& chunk : chunks) add(service_key, {CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, chunk, why});
        result.involves_physical_delete = service_key == TRASH_SERVICE_KEY;
    };

    if (choice.kind == DeleteChoice::PHYSICAL_DELETE) {
        delete_from(LOCAL_FILE_SERVICE_KEY, reason);
        delete_from(TRASH_SERVICE_KEY, reason);
    } else if (choice.kind == DeleteChoice::CLEAR_DELETE) {
        delete_from(LOCAL_FILE_SERVICE_KEY, std::nullopt);
        delete_from(TRASH_SERVICE_KEY, std::nullopt);
        for (const Hashes& chunk : chunks) {
            add(COMBINED_LOCAL_FILE_SERVICE_KEY,
                {CONTENT_TYPE_FILES, CONTENT_UPDATE_ADVANCED, AdvancedRow{"delete_deleted", chunk}});
        }
    } else if (choice.service_key == LOCAL_FILE_SERVICE_KEY || choice.service_key == TRASH_SERVICE_KEY) {
        delete_from(choice.service_key, reason);
    } else {
        add(choice.service_key,
            {CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION, Hashes(choice.hashes.begin(), choice.hashes.end()), "admin"});
    }
    return result;
}

}  // namespace tarvel::client
