#include "client/downloader/services/Petitions.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/core/services/ServiceRestricted.h"
#include "client/downloader/seeds/ImportContext.h"
#include "client/media/db_actions/WriteContentUpdates.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/Tags.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

using repository::Content;

namespace {

constexpr size_t MAX_CHUNK_WEIGHT = 50;

// Names the service in a network error, which is often shown far from the page of the petitions.
ServiceAnswer Request(ServiceRestricted& service, QueryType method, std::string_view command,
                      const SerialisableDictionary& arguments = {}, const ServiceRequestOptions& options = {}) {
    try {
        return service.Request(method, command, arguments, options);
    } catch (const NetworkException& error) {
        std::rethrow_exception(error.WithText(fmt::format(
            "Could not {} petitions of {}: {}", method == GET ? "fetch" : "process", service.GetName(), error.what())));
    }
}

// An administrator may have changed the moderator's rights since the petition was fetched. The server would take the
// decision for a proposal or drop it, and still report success.
void CheckMayDecide(ServiceRestricted& service, const PetitionContents& contents) {
    const auto account = Request(service, GET, "account").GetArguments().Get<repository::AccountPtr>("account");
    if (contents.empty() || account->HasPermission(contents[0]->GetContentType(), PERMISSION_ACTION_OVERRULE)) return;
    throw VetoException(fmt::format("Your account may no longer decide on petitions of {}, so nothing was changed.",
                                    service.GetName()));
}

void PostUpdate(ServiceRestricted& service, repository::ClientToServerUpdate update, const JobKeyPtr& popup) {
    SerialisableDictionary arguments;
    arguments.Set("client_to_server_update", std::make_shared<repository::ClientToServerUpdate>(std::move(update)));
    Request(service, POST, "update", arguments, {.popup = popup});
}

}  // namespace

std::vector<PetitionType> GetPetitionTypes(ServiceType service_type) {
    if (service_type == FILE_REPOSITORY) return {{CONTENT_TYPE_FILES, CONTENT_STATUS_PETITIONED}};
    if (service_type != TAG_REPOSITORY) return {};
    return {{CONTENT_TYPE_MAPPINGS, CONTENT_STATUS_PETITIONED},
            {CONTENT_TYPE_TAG_PARENTS, CONTENT_STATUS_PENDING},
            {CONTENT_TYPE_TAG_PARENTS, CONTENT_STATUS_PETITIONED},
            {CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PENDING},
            {CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PETITIONED}};
}

std::optional<PetitionType> GetBestPetitionType(const PetitionCounts& counts, std::optional<PetitionType> last) {
    std::optional<PetitionType> best;
    for (const auto& [content_type, status, count] : counts) {
        const PetitionType type{content_type, status};
        if (count > 0 && (!best || type == last)) best = type;
    }
    return best;
}

void SortPetitionContents(PetitionContents& contents, PairSide side) {
    using SplitTagPair = std::pair<std::string, std::string>;
    using Key = std::tuple<int64_t, SplitTagPair, SplitTagPair>;
    std::vector<std::pair<Key, size_t>> order;
    for (const auto& content : contents) {
        SplitTagPair first, second;
        if (auto* pair = std::get_if<Content::TagPair>(&content->GetContentData())) {
            first = SplitTag(pair->first);
            second = SplitTag(pair->second);
            if (side == PairSide::RIGHT) std::swap(first, second);
        } else if (auto* mappings = std::get_if<Content::Mappings>(&content->GetContentData())) {
            first = SplitTag(mappings->first);
        }
        order.emplace_back(Key{-static_cast<int64_t>(content->GetVirtualWeight()), first, second}, order.size());
    }
    std::ranges::sort(order);
    PetitionContents sorted;
    for (const auto& [key, index] : order) sorted.push_back(contents[index]);
    contents = std::move(sorted);
}

std::vector<PetitionContents> ChunkPetitionContents(const PetitionContents& contents) {
    std::vector<PetitionContents> chunks;
    size_t weight = 0;
    for (const auto& content : contents) {
        for (auto& piece : content->IterateUploadableChunks()) {
            if (chunks.empty() || weight > MAX_CHUNK_WEIGHT) {
                chunks.emplace_back();
                weight = 0;
            }
            chunks.back().push_back(std::move(piece));
            weight += content->GetVirtualWeight();
        }
    }
    return chunks;
}

PetitionCounts FetchPetitionCounts(ServiceRestricted& service) {
    return Request(service, GET, "num_petitions").GetArguments().Get<PetitionCounts>("num_petitions");
}

PetitionPtr FetchPetition(ServiceRestricted& service, PetitionType type) {
    SerialisableDictionary arguments;
    arguments.Set("content_type", type.first);
    arguments.Set("status", type.second);
    return Request(service, GET, "petition", arguments).GetArguments().Get<repository::Petition>("petition");
}

void ProcessPetition(const ImportContext& client, ServiceRestricted& service, const repository::Petition& petition,
                     const PetitionContents& approved, const PetitionContents& denied) {
    CheckMayDecide(service, approved.empty() ? denied : approved);
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancellable = true});
    job_key->SetVariable(popup_title, "committing petitions");
    if (approved.size() + (denied.empty() ? 0 : 1) > 1) client.publisher.pub(topic::message, job_key);
    ScopeExit remove([&] { job_key->Delete(); });

    try {
        const std::vector<PetitionContents> chunks = ChunkPetitionContents(approved);
        for (int64_t i = 0; i < std::ssize(chunks); ++i) {
            if (job_key->WaitIfNeeded()) return;
            job_key->SetVariable(popup_gauge_1, {i, std::ssize(chunks)});
            auto [update, content_updates] = petition.GetApproval(chunks[i]);
            PostUpdate(service, std::move(update), job_key);
            WriteContentUpdatesSynchronous(client.db, {{service.GetServiceKey(), std::move(content_updates)}});
        }
        if (!denied.empty() && !job_key->WaitIfNeeded()) {
            PostUpdate(service, petition.GetDenial(denied), job_key);
        }
    } catch (const CancelledException&) {
        // The network engine throws it, too, when it cannot log in to the service.
        if (!job_key->IsCancelled()) throw;
    }
}

}  // namespace tarvel::client
