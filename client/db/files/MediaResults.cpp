#include "client/db/files/MediaResults.h"

#include <algorithm>
#include <optional>
#include <tuple>
#include <unordered_map>

#include <fmt/format.h>

#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/db/common/Schema.h"
#include "client/media/db_actions/FileActions.h"
#include "foundation/base/Collections.h"

namespace tarvel::client {

// A batch of files, put together table by table.
struct MediaResults::Files {
    explicit Files(const std::vector<HashId>& ids) : hash_ids(ids), files(ids.size()) {
        places.reserve(ids.size());
        for (size_t i = 0; i < ids.size(); ++i) {
            places[ids[i]] = i;
            files[i].info.hash_id = ids[i];
        }
    }

    struct File {
        FileInfoManager info;
        bool is_known = false;
        LocationsManager locations;
        std::shared_ptr<RatingsManager> ratings;  // null: none
        std::shared_ptr<FileViewingStats> viewing_stats;
        ServiceKeysToStatusesToTags tags;
    };
    File& operator[](HashId hash_id) { return files[places.at(hash_id)]; }

    const std::vector<HashId>& hash_ids;
    std::vector<File> files;
    std::unordered_map<HashId, size_t> places;
    std::optional<ServiceId> common_file_service;  // has all of them, and copies of their mappings
};

void MediaResults::ServeActions(ActionHandlers& actions) {
    // All of them write when they replace the row of a lost tag.
    actions.ServeWriting(action::media_results_from_ids, &MediaResults::Get, this);
    actions.ServeWriting(action::media_results, &MediaResults::GetByHashes, this);
    actions.ServeWriting(action::force_refresh_tags_managers, &MediaResults::GetTagsManagers, this);
}

void MediaResults::ForgetOfFailedJob() {
    for (HashId hash_id : built_by_this_job_) Forget(hash_id);
    built_by_this_job_.clear();
}

void MediaResults::ForgetThoseOfOtherFiles(const std::vector<HashId>& hash_ids) {
    const std::map<HashId, Hash> hashes = definitions_.FindHashIdsToHashesByIds(hash_ids);
    for (const MediaResultPtr& held : cache_->GetMediaResultsAndMissing(hash_ids).first) {
        auto found = hashes.find(held->GetHashId());
        if (found != hashes.end() && found->second != held->GetHash()) Forget(found->first);
    }
}

std::vector<MediaResultPtr> MediaResults::Get(const std::vector<HashId>& hash_ids) {
    if (verifies_cached_ids_) ForgetThoseOfOtherFiles(hash_ids);
    auto [media_results, missing] = cache_->GetMediaResultsAndMissing(hash_ids);
    if (missing.empty()) return media_results;
    std::vector<MediaResultPtr> built = Build(DedupeList(std::move(missing)));
    cache_->AddMediaResults(built);
    if (built_by_this_job_.empty()) {
        after_job_.Do([this] { built_by_this_job_.clear(); });
    }
    for (const MediaResultPtr& media_result : built) built_by_this_job_.push_back(media_result->GetHashId());
    media_results.insert(media_results.end(), std::make_move_iterator(built.begin()),
                         std::make_move_iterator(built.end()));
    return media_results;
}

std::vector<MediaResultPtr> MediaResults::GetByHashes(const std::vector<Hash>& hashes, bool sorted) {
    std::vector<MediaResultPtr> media_results = Get(definitions_.FindHashIds(hashes));
    if (!sorted) return media_results;
    std::unordered_map<Hash, MediaResultPtr> by_hash;
    for (MediaResultPtr& media_result : media_results) by_hash.emplace(media_result->GetHash(), media_result);
    media_results.clear();
    for (const Hash& hash : hashes) {
        auto found = by_hash.find(hash);
        if (found != by_hash.end()) media_results.push_back(found->second);
    }
    return media_results;
}

std::map<HashId, TagsManager::Ptr> MediaResults::GetTagsManagers(const std::vector<HashId>& hash_ids) {
    std::vector<HashId> distinct = DedupeList(hash_ids);
    Files files(distinct);
    ReadCurrentFiles(files);
    ReadTags(files);
    std::map<HashId, TagsManager::Ptr> result;
    for (auto& file : files.files) {
        result[file.info.hash_id] = std::make_shared<TagsManager>(std::move(file.tags), client_.GetTagSiblings());
    }
    return result;
}

// ---- building

std::vector<MediaResultPtr> MediaResults::Build(const std::vector<HashId>& hash_ids) {
    Files files(hash_ids);
    ReadInfo(files);
    ReadLocations(files);
    ReadTags(files);

    static const auto no_ratings = std::make_shared<const RatingsManager>();
    static const auto never_viewed = std::make_shared<const FileViewingStats>();
    std::vector<MediaResultPtr> result;
    result.reserve(hash_ids.size());
    for (auto& file : files.files) {
        if (!file.is_known) continue;
        result.push_back(std::make_shared<MediaResult>(
            std::move(file.info), std::make_shared<TagsManager>(std::move(file.tags), client_.GetTagSiblings()),
            std::make_shared<LocationsManager>(std::move(file.locations)), file.ratings ? file.ratings : no_ratings,
            file.viewing_stats ? file.viewing_stats : never_viewed));
    }
    return result;
}

void MediaResults::ReadInfo(Files& files) {
    using Number = std::optional<int64_t>;
    for (const auto& [hash_id, size, mime, width, height, duration, num_frames, has_audio, num_words] :
         db_.SelectFromList<HashId, Number, std::optional<Mime>, std::optional<int>, std::optional<int>, Number, Number,
                            std::optional<bool>, Number>(
             "SELECT hash_id, size, mime, width, height, duration, num_frames, has_audio, num_words FROM files_info "
             "WHERE hash_id IN {};",
             files.hash_ids)) {
        files[hash_id].info = {.hash_id = hash_id,
                               .hash = {},
                               .size = size,
                               .mime = mime.value_or(APPLICATION_UNKNOWN),
                               .width = width,
                               .height = height,
                               .duration = duration,
                               .num_frames = num_frames,
                               .has_audio = has_audio,
                               .num_words = num_words};
        files[hash_id].is_known = true;
    }
    for (auto& [hash_id, hash] : definitions_.FindHashIdsToHashesByIds(files.hash_ids)) {
        files[hash_id].info.hash = hash;
        files[hash_id].is_known = true;
    }
    // A file whose hash is lost stays usable under a stand-in. Asking for all of them at once shows one message.
    std::vector<HashId> lost;
    for (const auto& file : files.files) {
        if (file.is_known && file.info.hash.empty()) lost.push_back(file.info.hash_id);
    }
    const std::vector<Hash> stand_ins = definitions_.GetHashes(lost);
    for (size_t i = 0; i < lost.size(); ++i) files[lost[i]].info.hash = stand_ins[i];
}

// The table's key begins with the service.
void MediaResults::ReadCurrentFiles(Files& files) {
    for (ServiceId service_id : services_.GetServiceIds(FILE_SERVICES)) {
        const ServiceKey& service_key = services_.GetServiceKey(service_id);
        auto rows = db_.SelectFromList<HashId, std::optional<int64_t>>(
            fmt::format("SELECT hash_id, timestamp FROM current_files WHERE service_id = {} AND hash_id IN {{}};",
                        service_id),
            files.hash_ids);
        for (auto [hash_id, timestamp] : rows) files[hash_id].locations.current[service_key] = timestamp;
        bool has_all = rows.size() == files.hash_ids.size();
        if (has_all && !files.common_file_service &&
            Contains(AUTOCOMPLETE_CACHE_SPECIFIC_FILE_SERVICES, services_.GetServiceType(service_id))) {
            files.common_file_service = service_id;
        }
    }
}

void MediaResults::ReadLocations(Files& files) {
    ReadCurrentFiles(files);
    std::string file_services;
    for (ServiceId service_id : services_.GetServiceIds(FILE_SERVICES)) {
        file_services += (file_services.empty() ? "" : ", ") + std::to_string(service_id);
    }
    auto read_services = [&](const std::string& table, std::set<ServiceKey> LocationsManager::* service_keys) {
        for (auto [service_id, hash_id] : db_.SelectFromList<ServiceId, HashId>(
                 fmt::format("SELECT service_id, hash_id FROM {} hash_id IN {{}};", table), files.hash_ids)) {
            (files[hash_id].locations.*service_keys).insert(services_.GetServiceKey(service_id));
        }
    };
    read_services(fmt::format("deleted_files WHERE service_id IN ({}) AND", file_services), &LocationsManager::deleted);
    read_services("file_transfers WHERE", &LocationsManager::pending);
    read_services("file_petitions WHERE", &LocationsManager::petitioned);

    for (auto& file : files.files) file.locations.inbox = inbox_.Contains(file.info.hash_id);
    for (auto& [hash_id, url] : db_.SelectFromList<HashId, std::string>(
             "SELECT hash_id, url FROM url_map CROSS JOIN urls USING (url_id) WHERE hash_id IN {};", files.hash_ids)) {
        files[hash_id].locations.urls.insert(std::move(url));
    }
    for (auto& [service_id, hash_id, filename] : db_.SelectFromList<ServiceId, HashId, std::string>(
             fmt::format("SELECT service_id, hash_id, filename FROM service_filenames WHERE service_id IN ({}) AND "
                         "hash_id IN {{}};",
                         file_services),
             files.hash_ids)) {
        files[hash_id].locations.service_filenames[services_.GetServiceKey(service_id)].push_back(std::move(filename));
    }
    for (auto [hash_id, timestamp] : db_.SelectFromList<HashId, std::optional<int64_t>>(
             "SELECT hash_id, file_modified_timestamp FROM file_modified_timestamps WHERE hash_id IN {};",
             files.hash_ids)) {
        files[hash_id].locations.file_modified_timestamp = timestamp;
    }

    for (auto [service_id, hash_id, rating] : db_.SelectFromList<ServiceId, HashId, double>(
             "SELECT service_id, hash_id, rating FROM local_ratings WHERE hash_id IN {};", files.hash_ids)) {
        auto& ratings = files[hash_id].ratings;
        if (!ratings) ratings = std::make_shared<RatingsManager>();
        ratings->ratings[services_.GetServiceKey(service_id)] = rating;
    }
    for (auto [hash_id, preview_views, preview_viewtime, media_views, media_viewtime] :
         db_.SelectFromList<HashId, int64_t, double, int64_t, double>(
             "SELECT hash_id, preview_views, preview_viewtime, media_views, media_viewtime FROM file_viewing_stats "
             "WHERE hash_id IN {};",
             files.hash_ids)) {
        files[hash_id].viewing_stats = std::make_shared<FileViewingStats>(
            FileViewingStats{preview_views, preview_viewtime, media_views, media_viewtime});
    }
}

void MediaResults::ReadTags(Files& files) {
    struct Rows {
        ServiceKey service_key;
        ContentStatus status;
        std::vector<std::tuple<HashId, TagId>> rows;
    };
    std::vector<Rows> tables;
    for (ServiceId service_id : services_.GetTagServiceIds()) {
        MappingsTableNames names = GenerateMappingsTableNames(service_id);
        if (files.common_file_service) {
            auto specific = GenerateSpecificMappingsCacheTableNames(*files.common_file_service, service_id);
            names = {specific.current, specific.deleted, specific.pending, names.petitioned};
        }
        for (const auto& [status, table] :
             {std::pair(CONTENT_STATUS_CURRENT, names.current), std::pair(CONTENT_STATUS_PENDING, names.pending),
              std::pair(CONTENT_STATUS_DELETED, names.deleted),
              std::pair(CONTENT_STATUS_PETITIONED, names.petitioned)}) {
            auto rows = db_.SelectFromList<HashId, TagId>(
                fmt::format("SELECT hash_id, tag_id FROM {} WHERE hash_id IN {{}};", table), files.hash_ids);
            if (!rows.empty()) tables.push_back({services_.GetServiceKey(service_id), status, std::move(rows)});
        }
    }

    std::vector<TagId> tag_ids;
    for (const Rows& table : tables) {
        for (const auto& [hash_id, tag_id] : table.rows) tag_ids.push_back(tag_id);
    }
    std::vector<TagText> texts = definitions_.GetTags(tag_ids);

    std::vector<std::vector<TagText>> tags(files.files.size());
    auto text = texts.begin();
    for (const Rows& table : tables) {
        for (const auto& [hash_id, tag_id] : table.rows) {
            tags[files.places.at(hash_id)].push_back(std::move(*text++));
        }
        for (size_t i = 0; i < tags.size(); ++i) {
            if (tags[i].empty()) continue;
            files.files[i].tags[table.service_key][table.status] = TagSet(std::move(tags[i]));
            tags[i].clear();
        }
    }
    if (const TagCensorshipManager* censorship = client_.GetTagCensorship()) {
        for (auto& file : files.files) censorship->FilterServiceKeysToStatusesToTags(file.tags);
    }
}

}  // namespace tarvel::client
