#include "client/db/repositories/RepositoryUpdates.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/jobs/JobKey.h"
#include "client/db/common/Publications.h"
#include "client/media/db_actions/RepositoryUpdateRows.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/repository/Metadata.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_MISSING_THUMBNAILS = 10000;

// What the first chunk of each kind holds; the next ones follow the time that it takes.
constexpr size_t FIRST_DEFINITIONS = 50;
constexpr size_t FIRST_FILES = 20;
constexpr size_t FIRST_MAPPINGS = 50;
constexpr size_t FIRST_NEW_PARENTS = 1;  // each may add tags to many files
constexpr size_t FIRST_PAIRS = 100;

constexpr const char* CRITICAL_DEFINITION_ERROR =
    "A critical error was discovered with one of your repositories: its definition reference is in an invalid state. "
    "Your repository should now be paused, and all update files have been scheduled for an integrity and metadata "
    "check. Please permit file maintenance to check them, or tell it to do so manually, before unpausing your "
    "repository. Once unpaused, it will reprocess your definition files and attempt to fill the missing entries. If "
    "this error occurs again once that is complete, please report this.";

template <class Row>
int64_t CountRows(const std::vector<Row>& rows) {
    return static_cast<int64_t>(rows.size());
}
int64_t CountRows(const std::vector<repository::ContentUpdate::MappingsRow>& rows) {
    int64_t count = 0;
    for (const auto& [tag_id, hash_ids] : rows) count += CountRows(hash_ids);
    return count;
}

}  // namespace

void RepositoryUpdates::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::associate_repository_update_hashes, &RepositoryUpdates::Associate, this);
    actions.Serve(action::import_update, &RepositoryUpdates::Import, this);
    actions.Serve(action::missing_repository_update_hashes, &RepositoryUpdates::GetMissing, this);
    actions.Serve(action::repository_unprocessed_hashes, &RepositoryUpdates::GetUnprocessed, this);
    actions.Serve(action::repository_update_hashes_to_process, &RepositoryUpdates::GetWork, this);
    actions.Serve(action::repository_progress, &RepositoryUpdates::GetProgress, this);
    actions.Serve(action::schedule_repository_update_file_maintenance, &RepositoryUpdates::ScheduleMaintenance, this);
    actions.Serve(action::process_repository_definitions, &RepositoryUpdates::ProcessDefinitions, this);
    actions.Serve(action::process_repository_content, &RepositoryUpdates::ProcessContent, this);
    actions.ServeWriting(action::missing_thumbnail_hashes, &RepositoryUpdates::GetMissingThumbnails, this);
    actions.Serve(action::reset_repository, &RepositoryUpdates::Reset, this);
}

// ---- update files

void RepositoryUpdates::Associate(const ServiceKey& service_key,
                                  const std::shared_ptr<const repository::Metadata>& slice) {
    const std::string table = GenerateRepositoryRepositoryUpdatesTableName(services_.GetServiceId(service_key));
    for (const auto& [update_index, hashes] : slice->GetUpdateIndicesAndHashes()) {
        for (HashId hash_id : definitions_.GetHashIds(hashes)) {
            db_.Execute(
                fmt::format("INSERT OR IGNORE INTO {} (update_index, hash_id, processed) VALUES (?, ?, ?);", table),
                update_index, hash_id, false);
        }
    }
}

void RepositoryUpdates::Import(const Bytes& update, const Hash& hash, Mime mime) {
    try {
        CreateFromNetworkBytes(update);
    } catch (...) {
        ShowText("Was unable to parse an incoming update!");
        throw;
    }
    FileInfoManager info;
    info.hash_id = definitions_.GetHashId(hash);
    info.size = static_cast<int64_t>(update.size());
    info.mime = mime;
    client_.AddFileFromBytes(hash, mime, update);
    files_.AddFilesInfo({info}, true);
    files_.AddFiles(services_.GetServiceId(LOCAL_UPDATE_SERVICE_KEY), {{info.hash_id, GetNow()}});
}

std::vector<Hash> RepositoryUpdates::GetMissing(const ServiceKey& service_key) {
    return definitions_.GetHashes(db_.QueryList<HashId>(
        fmt::format("SELECT hash_id FROM {} AS updates WHERE NOT EXISTS (SELECT 1 FROM current_files AS held WHERE "
                    "held.service_id = ? AND held.hash_id = updates.hash_id) ORDER BY update_index;",
                    GenerateRepositoryRepositoryUpdatesTableName(services_.GetServiceId(service_key))),
        services_.GetServiceId(LOCAL_UPDATE_SERVICE_KEY)));
}

std::vector<Hash> RepositoryUpdates::GetUnprocessed(const ServiceKey& service_key) {
    return definitions_.GetHashes(db_.QueryList<HashId>(
        fmt::format("SELECT hash_id FROM {} WHERE NOT processed ORDER BY update_index;",
                    GenerateRepositoryRepositoryUpdatesTableName(services_.GetServiceId(service_key)))));
}

RepositoryWork RepositoryUpdates::GetWork(const ServiceKey& service_key) {
    const std::string table = GenerateRepositoryRepositoryUpdatesTableName(services_.GetServiceId(service_key));
    auto is_first = [&](Mime mime) {
        return !db_.QueryOne<int>(
            fmt::format("SELECT 1 FROM {} CROSS JOIN files_info USING (hash_id) WHERE processed AND mime = ?;", table),
            mime);
    };
    RepositoryWork work;
    work.first_definitions_work = is_first(APPLICATION_TARVEL_UPDATE_DEFINITIONS);
    work.first_content_work = is_first(APPLICATION_TARVEL_UPDATE_CONTENT);

    // What comes after a gap could refer to what is in it.
    const ServiceId held_updates = services_.GetServiceId(LOCAL_UPDATE_SERVICE_KEY);
    auto first_gap = *db_.QueryOne<std::optional<int64_t>>(
        fmt::format("SELECT min(update_index) FROM {} AS updates WHERE NOT processed AND NOT EXISTS (SELECT 1 FROM "
                    "current_files AS held WHERE held.service_id = ? AND held.hash_id = updates.hash_id);",
                    table),
        held_updates);
    for (auto [hash_id, mime] : db_.QueryList<HashId, Mime>(
             fmt::format("SELECT hash_id, mime FROM {} CROSS JOIN files_info USING (hash_id) WHERE NOT processed AND "
                         "update_index < ? ORDER BY update_index, hash_id;",
                         table),
             first_gap.value_or(INT64_MAX))) {
        if (mime == APPLICATION_TARVEL_UPDATE_DEFINITIONS) {
            work.definition_hashes.push_back(definitions_.GetHash(hash_id));
        } else if (mime == APPLICATION_TARVEL_UPDATE_CONTENT) {
            work.content_hashes.push_back(definitions_.GetHash(hash_id));
        }
    }
    return work;
}

RepositoryProgress RepositoryUpdates::GetProgress(const ServiceKey& service_key) {
    auto [num_held, num_processed, num_known] =
        db_.QueryOne<int64_t, int64_t, int64_t>(
               fmt::format("SELECT count(held.hash_id), ifnull(sum(processed), 0), count(*) FROM {} AS updates LEFT "
                           "JOIN current_files AS held ON held.service_id = ? AND held.hash_id = updates.hash_id;",
                           GenerateRepositoryRepositoryUpdatesTableName(services_.GetServiceId(service_key))),
               services_.GetServiceId(LOCAL_UPDATE_SERVICE_KEY))
            .value();
    return {num_held, num_processed, num_known};
}

void RepositoryUpdates::ScheduleMaintenance(const ServiceKey& service_key, FileMaintenanceJobType job_type) {
    const std::string table = GenerateRepositoryRepositoryUpdatesTableName(services_.GetServiceId(service_key));
    maintenance_jobs_.Add(db_.QueryList<HashId>(fmt::format("SELECT DISTINCT hash_id FROM {};", table)), job_type, 0);
}

// A tag that is added, deleted and added again makes two updates that are one file. Each is processed in its turn.
void RepositoryUpdates::SetProcessed(ServiceId service_id, const Hash& hash) {
    db_.Execute(fmt::format("UPDATE {0} SET processed = ?1 WHERE hash_id = ?2 AND update_index = (SELECT "
                            "min(update_index) FROM {0} WHERE hash_id = ?2 AND NOT processed);",
                            GenerateRepositoryRepositoryUpdatesTableName(service_id)),
                true, definitions_.GetHashId(hash));
}

// ---- processing

// How long one call works, and what it has done.
class RepositoryUpdates::WorkTime {
public:
    WorkTime(const JobKeyPtr& job_key, double seconds) : job_key_(job_key), stop_time_(GetNowPrecise() + seconds) {}

    // Does the rest of a source as far as the time goes.
    template <class Source, class Work>
    void Process(Source& source, size_t first_chunk, const Work& work) {
        if (is_over_) return;
        for (const auto& rows : AutothrottledChunks<Source>(source, first_chunk, stop_time_)) {
            work(rows);
            num_rows_ += CountRows(rows);
            is_over_ = TimeHasPassedPrecise(stop_time_) || (job_key_ && job_key_->IsCancelled());
            if (is_over_) return;
        }
    }
    int64_t GetNumRows() const { return num_rows_; }

private:
    const JobKeyPtr& job_key_;
    const double stop_time_;
    bool is_over_ = false;
    int64_t num_rows_ = 0;
};

int64_t RepositoryUpdates::ProcessDefinitions(const ServiceKey& service_key, const Hash& hash, const RowsPtr& rows,
                                              const JobKeyPtr& job_key, double work_time) {
    const ServiceId service_id = services_.GetServiceId(service_key);
    const RepositoryMasterCacheTableNames tables = GenerateRepositoryMasterCacheTableNames(service_id);
    RepositoryUpdateRows left = *rows;
    WorkTime time(job_key, work_time);
    time.Process(left.hashes, FIRST_DEFINITIONS, [&](const std::vector<std::pair<int64_t, Hash>>& definitions) {
        for (const auto& [service_hash_id, defined] : definitions) {
            db_.Execute(
                fmt::format("INSERT OR IGNORE INTO {} (service_hash_id, hash_id) VALUES (?, ?);", tables.hash_id_map),
                service_hash_id, definitions_.GetHashId(defined));
        }
    });
    time.Process(left.tags, FIRST_DEFINITIONS, [&](const std::vector<std::pair<int64_t, std::string>>& definitions) {
        for (const auto& [service_tag_id, tag] : definitions) {
            TagId tag_id = 0;
            try {
                tag_id = definitions_.GetTagId(tag);
            } catch (const SizeException&) {
                tag_id = definitions_.GetTagId("invalid repository tag");  // else nothing after it could be processed
            }
            db_.Execute(
                fmt::format("INSERT OR IGNORE INTO {} (service_tag_id, tag_id) VALUES (?, ?);", tables.tag_id_map),
                service_tag_id, tag_id);
        }
    });
    if (left.IsFinished()) SetProcessed(service_id, hash);
    connection_.Commit();
    *rows = std::move(left);  // not before: what was lost is done again with the same arguments
    return time.GetNumRows();
}

int64_t RepositoryUpdates::ProcessContent(const ServiceKey& service_key, const Hash& hash, const RowsPtr& rows,
                                          const JobKeyPtr& job_key, double work_time) {
    using Update = repository::ContentUpdate;
    const ServiceId service_id = services_.GetServiceId(service_key);
    RepositoryUpdateRows left = *rows;
    WorkTime time(job_key, work_time);
    time.Process(left.new_files, FIRST_FILES,
                 [&](const std::vector<Update::FileRow>& files) { AddFiles(service_id, files); });
    time.Process(left.deleted_files, FIRST_FILES, [&](const std::vector<int64_t>& service_hash_ids) {
        std::vector<HashId> hash_ids;
        for (auto [service_hash_id, hash_id] : NormaliseHashIds(service_id, service_hash_ids)) {
            hash_ids.push_back(hash_id);
        }
        files_.DeleteFiles(service_id, hash_ids);
        PublishToHolders(service_id, hash_ids, [](const MediaResultPtr& held) {
            return ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, Hashes{held->GetHash()});
        });
    });
    time.Process(left.new_mappings, FIRST_MAPPINGS, [&](const std::vector<Update::MappingsRow>& mappings) {
        MappingsChanges changes;
        changes.add = NormaliseMappings(service_id, mappings);
        mappings_.UpdateMappings(service_id, changes);
    });
    time.Process(left.deleted_mappings, FIRST_MAPPINGS, [&](const std::vector<Update::MappingsRow>& mappings) {
        MappingsChanges changes;
        changes.remove = NormaliseMappings(service_id, mappings);
        mappings_.UpdateMappings(service_id, changes);
    });
    auto process_pairs = [&](auto& added, size_t first_added, auto& deleted, TagPairs::Kind kind) {
        time.Process(added, first_added, [&](const std::vector<Update::TagPairRow>& pairs) {
            tag_pairs_.Add(kind, service_id, NormalisePairs(service_id, pairs));
        });
        time.Process(deleted, FIRST_PAIRS, [&](const std::vector<Update::TagPairRow>& pairs) {
            tag_pairs_.Delete(kind, service_id, NormalisePairs(service_id, pairs));
        });
    };
    process_pairs(left.new_parents, FIRST_NEW_PARENTS, left.deleted_parents, TagPairs::PARENTS);
    process_pairs(left.new_siblings, FIRST_PAIRS, left.deleted_siblings, TagPairs::SIBLINGS);
    if (left.IsFinished()) SetProcessed(service_id, hash);
    connection_.Commit();
    *rows = std::move(left);  // not before: what was lost is done again with the same arguments
    return time.GetNumRows();
}

void RepositoryUpdates::AddFiles(ServiceId service_id, const std::vector<repository::ContentUpdate::FileRow>& rows) {
    std::vector<int64_t> service_hash_ids;
    for (const auto& row : rows) service_hash_ids.push_back(row.hash_id);
    const Ids ids = NormaliseHashIds(service_id, std::move(service_hash_ids));
    std::vector<FileInfoManager> infos;
    std::vector<std::pair<HashId, int64_t>> files;
    for (const auto& row : rows) {
        FileInfoManager info;
        info.hash_id = ids.at(row.hash_id);
        info.size = row.size;
        info.mime = row.mime;
        info.width = row.width;
        info.height = row.height;
        info.duration = row.duration;
        info.num_frames = row.num_frames;
        info.num_words = row.num_words;
        infos.push_back(info);
        files.emplace_back(info.hash_id, row.timestamp);
    }
    files_.AddFilesInfo(infos);
    files_.AddFiles(service_id, files);

    const std::map<HashId, int64_t> timestamps(files.begin(), files.end());
    std::vector<HashId> hash_ids;
    for (const auto& [hash_id, timestamp] : files) hash_ids.push_back(hash_id);
    PublishToHolders(service_id, hash_ids, [&](const MediaResultPtr& held) {
        return ContentUpdate(CONTENT_TYPE_FILES, CONTENT_UPDATE_ADD,
                             FileRow{held->GetHash(), std::make_shared<FileInfoManager>(held->GetFileInfoManager()),
                                     timestamps.at(held->GetHashId()), ""});
    });
}

// An update may tell of a million files, of which somebody looks at a few.
void RepositoryUpdates::PublishToHolders(ServiceId service_id, const std::vector<HashId>& hash_ids,
                                         const std::function<ContentUpdate(const MediaResultPtr&)>& make_update) {
    std::vector<ContentUpdate> updates;
    for (const MediaResultPtr& held : media_results_.GetCache().GetMediaResultsAndMissing(hash_ids).first) {
        updates.push_back(make_update(held));
    }
    if (updates.empty()) return;
    pub_content_updates_after_commit(
        after_job_, std::make_shared<const ServiceKeysToContentUpdates>(
                        ServiceKeysToContentUpdates{{services_.GetServiceKey(service_id), std::move(updates)}}));
}

std::vector<MappingsChanges::Mapping> RepositoryUpdates::NormaliseMappings(
    ServiceId service_id, const std::vector<repository::ContentUpdate::MappingsRow>& rows) {
    std::vector<int64_t> service_tag_ids;
    std::vector<int64_t> service_hash_ids;
    for (const auto& [tag_id, hash_ids] : rows) {
        service_tag_ids.push_back(tag_id);
        service_hash_ids.insert(service_hash_ids.end(), hash_ids.begin(), hash_ids.end());
    }
    const Ids own_tag_ids = NormaliseTagIds(service_id, std::move(service_tag_ids));
    const Ids own_hash_ids = NormaliseHashIds(service_id, std::move(service_hash_ids));
    std::vector<MappingsChanges::Mapping> mappings;
    for (const auto& [tag_id, hash_ids] : rows) {
        MappingsChanges::Mapping& mapping = mappings.emplace_back();
        mapping.tag_id = own_tag_ids.at(tag_id);
        for (int64_t hash_id : hash_ids) mapping.hash_ids.push_back(own_hash_ids.at(hash_id));
    }
    return mappings;
}

std::vector<TagPairs::Pair> RepositoryUpdates::NormalisePairs(
    ServiceId service_id, const std::vector<repository::ContentUpdate::TagPairRow>& rows) {
    std::vector<int64_t> service_tag_ids;
    for (const auto& [first, second] : rows) service_tag_ids.insert(service_tag_ids.end(), {first, second});
    const Ids ids = NormaliseTagIds(service_id, std::move(service_tag_ids));
    std::vector<TagPairs::Pair> pairs;
    for (const auto& [first, second] : rows) pairs.emplace_back(ids.at(first), ids.at(second));
    return pairs;
}

// ---- the server's ids

RepositoryUpdates::Ids RepositoryUpdates::NormaliseHashIds(ServiceId service_id,
                                                           std::vector<int64_t> service_hash_ids) {
    return Normalise(service_id,
                     fmt::format("SELECT service_hash_id, hash_id FROM {} WHERE service_hash_id IN {{}};",
                                 GenerateRepositoryMasterCacheTableNames(service_id).hash_id_map),
                     std::move(service_hash_ids));
}

RepositoryUpdates::Ids RepositoryUpdates::NormaliseTagIds(ServiceId service_id, std::vector<int64_t> service_tag_ids) {
    return Normalise(service_id,
                     fmt::format("SELECT service_tag_id, tag_id FROM {} WHERE service_tag_id IN {{}};",
                                 GenerateRepositoryMasterCacheTableNames(service_id).tag_id_map),
                     std::move(service_tag_ids));
}

RepositoryUpdates::Ids RepositoryUpdates::Normalise(ServiceId service_id, const std::string& select,
                                                    std::vector<int64_t> service_ids) {
    std::ranges::sort(service_ids);
    service_ids.erase(std::ranges::unique(service_ids).begin(), service_ids.end());
    Ids ids;
    for (auto [service_id_of_it, id] : db_.SelectFromList<int64_t, int64_t>(select, service_ids)) {
        ids.emplace_hint(ids.end(), service_id_of_it, id);
    }
    if (ids.size() < service_ids.size()) HandleCriticalDefinitionError(service_id);
    return ids;
}

void RepositoryUpdates::HandleCriticalDefinitionError(ServiceId service_id) {
    connection_.Rollback();  // of what this job has done; only the repair is to stay
    const std::string table = GenerateRepositoryRepositoryUpdatesTableName(service_id);
    db_.Execute(
        fmt::format("UPDATE {} SET processed = ? WHERE hash_id IN (SELECT hash_id FROM files_info WHERE mime = ?);",
                    table),
        false, APPLICATION_TARVEL_UPDATE_DEFINITIONS);
    const ServiceKey service_key = services_.GetServiceKey(service_id);
    ScheduleMaintenance(service_key, REGENERATE_FILE_DATA_JOB_FILE_INTEGRITY_DATA);
    ScheduleMaintenance(service_key, REGENERATE_FILE_DATA_JOB_FILE_METADATA);
    connection_.Commit();
    connection_.BeginImmediate();
    throw DataMissing(CRITICAL_DEFINITION_ERROR);
}

// ---- thumbnails

std::vector<Hash> RepositoryUpdates::GetMissingThumbnails(const ServiceKey& service_key) {
    const ServiceId service_id = services_.GetServiceId(service_key);
    std::string mimes;
    for (Mime mime : MIMES_WITH_THUMBNAILS) mimes += (mimes.empty() ? "" : ", ") + std::to_string(mime);
    std::vector<Hash> missing;
    for (HashId hash_id : db_.QueryList<HashId>(
             fmt::format("SELECT hash_id FROM current_files AS files CROSS JOIN files_info USING (hash_id) WHERE "
                         "service_id = ? AND mime IN ({}) AND NOT EXISTS (SELECT 1 FROM remote_thumbnails AS held "
                         "WHERE held.service_id = files.service_id AND held.hash_id = files.hash_id);",
                         mimes),
             service_id)) {
        Hash hash = definitions_.GetHash(hash_id);
        if (client_.HasThumbnail(hash)) {
            db_.Execute("INSERT OR IGNORE INTO remote_thumbnails (service_id, hash_id) VALUES (?, ?);", service_id,
                        hash_id);
        } else {
            missing.push_back(std::move(hash));
            if (missing.size() == MAX_MISSING_THUMBNAILS) break;
        }
    }
    return missing;
}

// ---- all anew

// What waits for its upload is the user's own work, which no update brings back.
MappingsChanges RepositoryUpdates::GetPendingMappings(ServiceId service_id) {
    MappingsChanges changes;
    if (services_.GetServiceType(service_id) != TAG_REPOSITORY) return changes;
    const MappingsTableNames tables = GenerateMappingsTableNames(service_id);
    for (auto [tag_id, hash_id] :
         db_.Query<TagId, HashId>(fmt::format("SELECT tag_id, hash_id FROM {};", tables.pending))) {
        changes.pend.push_back({tag_id, {hash_id}});
    }
    for (auto [tag_id, hash_id, reason_id] : db_.Query<TagId, HashId, int64_t>(
             fmt::format("SELECT tag_id, hash_id, reason_id FROM {};", tables.petitioned))) {
        changes.petition.push_back({tag_id, {hash_id}, reason_id});
    }
    return changes;
}

void RepositoryUpdates::Reset(const ServicePtr& service) {
    auto job_key = std::make_shared<JobKey>(JobKeyOptions{.cancel_on_shutdown = false});
    auto show = [&](const std::string& step) {
        job_key->SetVariable(popup_text_1, fmt::format("resetting {}: {}", service->GetName(), step));
    };
    show("deleting service");
    publisher_.pub(topic::modal_message, job_key);
    try {
        services_.WithForeignKeys([&] {
            const ServiceId old_id = services_.GetServiceId(service->GetServiceKey());
            const MappingsChanges pending_mappings = GetPendingMappings(old_id);
            const auto hidden_tags = db_.QueryOne<bool, std::string>(
                "SELECT blacklist, tags FROM tag_censorship WHERE service_id = ?;", old_id);
            auto move_own_rows = [this](const std::string& change) {
                for (const char* table : {"file_transfers", "file_petitions", "tag_parent_petitions",
                                          "tag_sibling_petitions", "recent_tags"}) {
                    db_.Execute(fmt::format("UPDATE {} SET service_id = {};", table, change));
                }
            };
            // Rows of no service outlive the deletion.
            move_own_rows(fmt::format("NULL WHERE service_id = {}", old_id));
            services_.Delete(old_id);
            show("recreating service");
            const ServiceId new_id = services_.Add(*service);
            move_own_rows(fmt::format("{} WHERE service_id IS NULL", new_id));
            if (hidden_tags) {
                const auto& [blacklist, tags] = *hidden_tags;
                db_.Execute("INSERT INTO tag_censorship (service_id, blacklist, tags) VALUES (?, ?, ?);", new_id,
                            blacklist, tags);
            }
            mappings_.UpdateMappings(new_id, pending_mappings);
        });
    } catch (...) {
        show("failed!");
        job_key->Finish();
        throw;
    }
    after_job_.pub(topic::notify_unknown_accounts);
    after_job_.pub(topic::notify_new_pending);
    after_job_.pub(topic::notify_new_services_data);
    after_job_.pub(topic::notify_new_services_gui);
    show("done!");
    job_key->Finish();
}

}  // namespace tarvel::client
