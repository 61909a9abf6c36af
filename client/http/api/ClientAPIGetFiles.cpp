#include <unordered_map>

#include "client/core/options/MediaSort.h"
#include "client/core/services/ServicesManager.h"
#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/results/MediaResult.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Tags.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

[[noreturn]] void ThrowMissingRecord() {
    throw NotFoundException("One or more of those file identifiers was missing!");
}

class TarvelResourceClientAPIRestrictedGetFiles
    : public TarvelResourceClientAPIPermitted<CLIENT_API_PERMISSION_SEARCH_FILES> {
public:
    using TarvelResourceClientAPIPermitted::TarvelResourceClientAPIPermitted;

protected:
    // In the order of the ids. Throws when one is missing; files that nobody knows stay unknown.
    std::vector<MediaResultPtr> ReadRecords(const std::vector<HashId>& hash_ids) const {
        std::unordered_map<HashId, MediaResultPtr> by_id;
        for (auto& record : context_.db.Read(action::media_results_from_ids, hash_ids))
            by_id[record->GetHashId()] = record;
        std::vector<MediaResultPtr> records;
        for (HashId hash_id : hash_ids) {
            auto found = by_id.find(hash_id);
            if (found == by_id.end()) ThrowMissingRecord();
            records.push_back(found->second);
        }
        return records;
    }
    std::vector<MediaResultPtr> ReadRecords(const std::vector<Hash>& hashes) const {
        auto records = context_.db.Read(action::media_results, hashes, true);
        if (records.size() != hashes.size()) ThrowMissingRecord();
        return records;
    }

    // The file that the caller asks for by "file_id" or "hash", when its key may see it.
    MediaResultPtr GetFile(TarvelRequest& request) const {
        const auto& arguments = request.parsed_request_args;
        if (auto hash_id = arguments.GetOptional<HashId>("file_id")) {
            request.client_api_permissions->CheckPermissionToSeeFiles({*hash_id});
            return ReadRecords(std::vector{*hash_id}).front();
        }
        if (auto hash = arguments.GetOptional<Hash>("hash")) {
            request.client_api_permissions->CheckCanSeeAllFiles();
            return ReadRecords(std::vector{*hash}).front();
        }
        throw BadRequestException("Please include a file_id or hash parameter!");
    }
};

class TarvelResourceClientAPIRestrictedGetFilesSearchFiles : public TarvelResourceClientAPIRestrictedGetFiles {
public:
    using TarvelResourceClientAPIRestrictedGetFiles::TarvelResourceClientAPIRestrictedGetFiles;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        const auto& arguments = request.parsed_request_args;
        std::vector<std::string> tags, negated_tags;
        for (std::string& tag : arguments.GetValue<std::vector<std::string>>("tags", {})) {
            (tag.starts_with('-') ? negated_tags : tags).push_back(std::move(tag));
        }
        std::set<std::string> searched = CleanTags(tags);
        request.client_api_permissions->CheckCanSearchTags(searched);

        Predicates predicates;
        for (const std::string& tag : CleanTags(negated_tags)) predicates.emplace_back(PREDICATE_TYPE_TAG, tag, false);
        for (const std::string& tag : searched) predicates.emplace_back(PREDICATE_TYPE_TAG, tag);
        if (arguments.GetValue<bool>("system_inbox", false)) {
            predicates.push_back(SYSTEM_PREDICATE_INBOX);
        } else if (arguments.GetValue<bool>("system_archive", false)) {
            predicates.push_back(SYSTEM_PREDICATE_ARCHIVE);
        }

        FileQuery query;
        query.context = std::make_shared<const FileSearchContext>(LOCAL_FILE_SERVICE_KEY, COMBINED_TAG_SERVICE_KEY,
                                                                  std::move(predicates));
        query.sort_by = std::make_shared<const MediaSort>(SORT_FILES_BY_IMPORT_TIME, SORT_DESC);
        std::vector<HashId> hash_ids = context_.db.Read(action::file_query_ids, query);
        request.client_api_permissions->SetLastSearchResults(hash_ids);
        return AnswerJson({{"file_ids", ToJson(hash_ids)}});
    }
};

class TarvelResourceClientAPIRestrictedGetFilesFileMetadata : public TarvelResourceClientAPIRestrictedGetFiles {
public:
    using TarvelResourceClientAPIRestrictedGetFiles::TarvelResourceClientAPIRestrictedGetFiles;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        const auto& arguments = request.parsed_request_args;
        bool only_identifiers = arguments.GetValue<bool>("only_return_identifiers", false);
        auto answer = [&](const auto& files, const auto& identifiers) {
            return AnswerJson({{"metadata", only_identifiers ? GetIdentifiers(files, identifiers) : Describe(files)}});
        };
        if (auto hash_ids = arguments.GetOptional<std::vector<HashId>>("file_ids")) {
            request.client_api_permissions->CheckPermissionToSeeFiles(*hash_ids);
            return answer(*hash_ids, action::hash_ids_to_hashes);
        }
        if (auto hashes = arguments.GetOptional<std::vector<Hash>>("hashes")) {
            request.client_api_permissions->CheckCanSeeAllFiles();
            return answer(*hashes, action::hashes_to_hash_ids);
        }
        throw BadRequestException("Please include a file_ids or hashes parameter!");
    }

private:
    template <class File, class Action>
    JsonList GetIdentifiers(const std::vector<File>& files, const Action& action) const {
        std::map<File, JsonValue> known;
        for (const auto& [hash_id, hash] : context_.db.Read(action, files)) {
            JsonValue identifiers{{"file_id", hash_id}, {"hash", hash.ToHex()}};
            if constexpr (std::is_same_v<File, HashId>) {
                known[hash_id] = std::move(identifiers);
            } else {
                known[hash] = std::move(identifiers);
            }
        }
        JsonList list;
        for (const File& file : files) {
            auto found = known.find(file);
            if (found == known.end()) ThrowMissingRecord();
            list.push_back(found->second);
        }
        return list;
    }

    template <class File>
    JsonList Describe(const std::vector<File>& files) const {
        std::map<ServiceKey, std::string> names;
        for (const auto& service : context_.services.GetServices({}, false)) {
            names[service->GetServiceKey()] = service->GetName();
        }
        JsonList list;
        for (const auto& record : ReadRecords(files)) list.push_back(Describe(*record, names));
        return list;
    }

    static JsonValue Describe(const MediaResult& record, const std::map<ServiceKey, std::string>& service_names) {
        const FileInfoManager& info = record.GetFileInfoManager();
        return {{"file_id", info.hash_id},
                {"hash", info.hash.ToHex()},
                {"size", ToJson(info.size)},
                {"mime", mime_string_lookup[info.mime]},
                {"width", ToJson(info.width)},
                {"height", ToJson(info.height)},
                {"duration", ToJson(info.duration)},
                {"num_frames", ToJson(info.num_frames)},
                {"num_words", ToJson(info.num_words)},
                {"has_audio", ToJson(info.has_audio)},
                {"known_urls", ToJson(record.GetLocationsManager()->urls)},
                {"service_names_to_statuses_to_tags", DescribeTags(*record.GetTagsManager(), service_names)}};
    }

    // Real services with the statuses that have tags; "all known tags" with every status.
    static JsonMap DescribeTags(const TagsManager& tags, const std::map<ServiceKey, std::string>& service_names) {
        JsonMap services;
        auto add = [&](const ServiceKey& service_key, const StatusesToTags& statuses_to_tags, bool also_empty) {
            JsonMap statuses;
            for (int status = CONTENT_STATUS_CURRENT; status <= CONTENT_STATUS_PETITIONED; ++status) {
                JsonList list;
                for (const TagText& tag : statuses_to_tags[static_cast<ContentStatus>(status)])
                    list.emplace_back(tag.view());
                if (also_empty || !list.empty()) statuses.emplace(std::to_string(status), std::move(list));
            }
            auto name = service_names.find(service_key);
            if (!statuses.empty() && name != service_names.end()) services.emplace(name->second, std::move(statuses));
        };
        for (const auto& [service_key, statuses_to_tags] : tags.GetServiceKeysToStatusesToTags()) {
            add(service_key, statuses_to_tags, false);
        }
        add(COMBINED_TAG_SERVICE_KEY, *tags.GetCombined(), true);
        return services;
    }
};

class TarvelResourceClientAPIRestrictedGetFilesGetFile : public TarvelResourceClientAPIRestrictedGetFiles {
public:
    using TarvelResourceClientAPIRestrictedGetFiles::TarvelResourceClientAPIRestrictedGetFiles;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        MediaResultPtr file = GetFile(request);
        return AnswerFile(file->GetMime(),
                          [&] { return context_.import.files.GetFilePath(file->GetHash(), file->GetMime()); });
    }
};

class TarvelResourceClientAPIRestrictedGetFilesGetThumbnail : public TarvelResourceClientAPIRestrictedGetFiles {
public:
    using TarvelResourceClientAPIRestrictedGetFiles::TarvelResourceClientAPIRestrictedGetFiles;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        MediaResultPtr file = GetFile(request);
        return AnswerFile(APPLICATION_OCTET_STREAM, [&] { return context_.import.files.GetThumbnailPath(*file); });
    }
};

}  // namespace

void TarvelServiceClientAPI::AddGetFilesPaths() {
    AddClientResource<TarvelResourceClientAPIRestrictedGetFilesSearchFiles>("get_files/search_files");
    AddClientResource<TarvelResourceClientAPIRestrictedGetFilesFileMetadata>("get_files/file_metadata");
    AddClientResource<TarvelResourceClientAPIRestrictedGetFilesGetFile>("get_files/file");
    AddClientResource<TarvelResourceClientAPIRestrictedGetFilesGetThumbnail>("get_files/thumbnail");
}

}  // namespace tarvel::client
