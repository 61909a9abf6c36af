#include "client/db/files/ContentUpdates.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/db/common/Publications.h"
#include "client/db/common/ScratchFiles.h"
#include "client/media/db_actions/MaintenanceActions.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

const std::string IN_SCRATCH = "hash_id IN (SELECT hash_id FROM mem.scratch_files)";

}  // namespace

void ContentUpdates::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::content_updates, &ContentUpdates::Apply, this);
    actions.Serve(action::undoable_content_updates, &ContentUpdates::ApplyUndoable, this);
}

void ContentUpdates::Apply(const ContentUpdatesPtr& updates, bool do_pubsubs) {
    news_ = {};
    gathered_pairs_.clear();
    for (const auto& [service_key, list] : *updates) {
        std::optional<ServiceId> service_id = services_.FindServiceId(service_key);
        if (!service_id) continue;
        ServiceType service_type = services_.GetServiceType(*service_id);
        if (Contains(TAG_SERVICES, service_type)) {
            ApplyToTagService(*service_id, list);
            continue;
        }
        for (const ContentUpdate& update : list) {
            if (Contains(FILE_SERVICES, service_type)) {
                ApplyToFileService(*service_id, update);
            } else if (service_type == LOCAL_RATING_LIKE || service_type == LOCAL_RATING_NUMERICAL) {
                ApplyToRatings(*service_id, update);
            } else if (service_type == LOCAL_NOTES && update.GetAction() == CONTENT_UPDATE_SET) {
                SetNotes(update.GetRow<NotesRow>());
            }
        }
    }
    if (!do_pubsubs) return;
    if (news_.downloads) after_job_.pub(topic::notify_new_downloads);  // nothing waits for it: see QuickDownloadManager
    if (news_.pending) after_job_.pub(topic::notify_new_pending);
    if (news_.siblings) after_job_.pub(topic::notify_new_siblings_data);
    if (news_.parents) after_job_.pub(topic::notify_new_parents);
    pub_content_updates_after_commit(after_job_, GetWhatWasDone(updates));
}

ContentUpdatesPtr ContentUpdates::GetWhatWasDone(const ContentUpdatesPtr& updates) const {
    if (news_.done_in_part.empty()) return updates;
    auto done = std::make_shared<ServiceKeysToContentUpdates>(*updates);
    const std::vector<ContentUpdate>& asked = updates->at(TRASH_SERVICE_KEY);
    for (const auto& [update, hashes] : news_.done_in_part) {
        done->at(TRASH_SERVICE_KEY)[static_cast<size_t>(update - asked.data())] = {
            CONTENT_TYPE_FILES, CONTENT_UPDATE_DELETE, hashes, update->GetReason()};
    }
    return done;
}

// ---- what the user may take back

// Windows write a tag only for files that lack it, but they don't know of hidden tags, nor of changes under way.
void ContentUpdates::ApplyUndoable(const ContentUpdatesPtr& updates, const std::shared_ptr<InverseUpdates>& inverse) {
    if (!inverse->is_limited) LimitInverse(inverse->updates);
    inverse->is_limited = true;
    Apply(updates);
    if (news_.parents) after_job_.pub(topic::notify_edited_tag_rules);  // or siblings
}

void ContentUpdates::LimitInverse(ServiceKeysToContentUpdates& inverse) {
    for (auto& [service_key, list] : inverse) {
        const std::optional<ServiceId> service_id = services_.FindServiceId(service_key);
        if (!service_id || !Contains(TAG_SERVICES, services_.GetServiceType(*service_id))) continue;
        std::vector<ContentUpdate> limited;
        for (const ContentUpdate& update : list) limited.push_back(LimitInverse(*service_id, update));
        list = std::move(limited);
    }
}

ContentUpdate ContentUpdates::LimitInverse(ServiceId tag_service_id, const ContentUpdate& update) {
    const ContentUpdateAction action = update.GetAction();
    const auto& [tag, hashes] = update.GetRow<MappingRow>();
    const MappingsTableNames tables = GenerateMappingsTableNames(tag_service_id);
    const bool is_pending = action == CONTENT_UPDATE_PEND || action == CONTENT_UPDATE_RESCIND_PEND;
    const std::string& table = is_pending                                  ? tables.pending
                               : action == CONTENT_UPDATE_RESCIND_PETITION ? tables.petitioned
                                                                           : tables.current;
    FillScratchFiles(db_, definitions_.FindHashIds(hashes));
    const std::vector<Hash> having = definitions_.GetHashes(
        db_.QueryList<HashId>(fmt::format("SELECT hash_id FROM {} WHERE tag_id = ? AND {};", table, IN_SCRATCH),
                              definitions_.FindTagId(tag).value_or(0)));
    // It gives the tag back to files that have it now, and takes it from files that lack it now.
    if (action == CONTENT_UPDATE_ADD || action == CONTENT_UPDATE_PEND) {
        return {update.GetDataType(), action, MappingRow{tag, Hashes(having.begin(), having.end())}};
    }
    Hashes lacking = hashes;
    for (const Hash& hash : having) lacking.erase(hash);
    return {update.GetDataType(), action, MappingRow{tag, std::move(lacking)}};
}

// ---- file services

void ContentUpdates::ApplyToFileService(ServiceId service_id, const ContentUpdate& update) {
    const ContentUpdateAction action = update.GetAction();
    switch (update.GetDataType()) {
        case CONTENT_TYPE_FILES:
            return ApplyToFiles(service_id, update);
        case CONTENT_TYPE_DIRECTORIES: {
            const auto& [hashes, name, note] = update.GetRow<DirectoryRow>();
            if (action == CONTENT_UPDATE_ADD) {
                directories_.SetServiceDirectory(service_id, definitions_.GetHashIds(hashes), name, note);
            } else if (action == CONTENT_UPDATE_DELETE) {
                directories_.DeleteServiceDirectory(service_id, name);
            }
            return;
        }
        case CONTENT_TYPE_URLS:
            return ApplyToURLs(update);
        case CONTENT_TYPE_FILE_VIEWING_STATS:
            if (action == CONTENT_UPDATE_ADD) {
                AddViews(update.GetRow<ViewingStatsRow>());
            } else if (action == CONTENT_UPDATE_ADVANCED && update.GetRow<AdvancedRow>().command == "clear") {
                db_.Execute("DELETE FROM file_viewing_stats;");
            }
            return;
        default:
            return;
    }
}

void ContentUpdates::ApplyToFiles(ServiceId service_id, const ContentUpdate& update) {
    const ContentUpdateAction action = update.GetAction();
    if (action == CONTENT_UPDATE_ADD) {
        const auto& [hash, file_info, timestamp, multihash] = update.GetRow<FileRow>();
        HashId hash_id = definitions_.GetHashId(hash);
        if (file_info) {
            FileInfoManager info = *file_info;
            info.hash_id = hash_id;
            files_.AddFilesInfo({info});
        }
        bool is_ipfs = services_.GetServiceType(service_id) == IPFS;
        if (is_ipfs) directories_.SetServiceFilename(service_id, hash_id, multihash);
        files_.AddFiles(service_id, {{hash_id, !is_ipfs && timestamp ? *timestamp : GetNow()}});
        return;
    }
    if (action == CONTENT_UPDATE_ADVANCED) {
        const auto& [command, hashes] = update.GetRow<AdvancedRow>();
        if (command == "delete_deleted") ForgetDeletedFiles(service_id, hashes);
        return;
    }

    if (action == CONTENT_UPDATE_DELETE) return DeleteFiles(service_id, update);
    const std::vector<HashId> hash_ids = definitions_.GetHashIds(update.GetRow<Hashes>());
    switch (action) {
        case CONTENT_UPDATE_ARCHIVE:
            return inbox_.ArchiveFiles(hash_ids);
        case CONTENT_UPDATE_INBOX:
            // Undoing an archiving must not bring back what has been deleted for good since.
            return inbox_.InboxFiles(
                files_.FilterCurrent(services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY), hash_ids));
        case CONTENT_UPDATE_UNDELETE:
            return Undelete(hash_ids);
        default:
            break;
    }

    FillScratchFiles(db_, hash_ids);
    switch (action) {
        case CONTENT_UPDATE_PEND:
            db_.Execute(
                "INSERT OR IGNORE INTO file_transfers (service_id, hash_id) SELECT ?, hash_id FROM mem.scratch_files;",
                service_id);
            if (services_.GetServiceType(service_id) == COMBINED_LOCAL_FILE) {
                news_.downloads = true;
                return;
            }
            break;
        case CONTENT_UPDATE_PETITION:
            db_.Execute(fmt::format("DELETE FROM file_petitions WHERE service_id = ? AND {};", IN_SCRATCH), service_id);
            db_.Execute(
                "INSERT INTO file_petitions (service_id, hash_id, reason_id) SELECT ?, hash_id, ? FROM "
                "mem.scratch_files;",
                service_id, definitions_.GetTextId(update.GetReason()));
            break;
        case CONTENT_UPDATE_RESCIND_PEND:
            db_.Execute(fmt::format("DELETE FROM file_transfers WHERE service_id = ? AND {};", IN_SCRATCH), service_id);
            break;
        case CONTENT_UPDATE_RESCIND_PETITION:
            db_.Execute(fmt::format("DELETE FROM file_petitions WHERE service_id = ? AND {};", IN_SCRATCH), service_id);
            break;
        default:
            return;
    }
    news_.pending = true;
}

void ContentUpdates::DeleteFiles(ServiceId service_id, const ContentUpdate& update) {
    std::vector<HashId> hash_ids = definitions_.GetHashIds(update.GetRow<Hashes>());
    const ServiceKey& service_key = services_.GetServiceKey(service_id);
    if (service_key == LOCAL_FILE_SERVICE_KEY) {
        // A file that was lost in the trash keeps the user's reason, or else imports would bring it back.
        const bool was_lost = update.GetReason() == LOST_FILE_DELETION_REASON;
        files_.SetLocalFileDeletionReason(was_lost ? files_.FilterCurrent(service_id, hash_ids) : hash_ids,
                                          update.GetReason());
    }
    if (service_key == TRASH_SERVICE_KEY) {
        // For good, but never what the user took out of the trash since the caller looked into it.
        service_id = services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY);
        hash_ids = files_.FilterCurrent(services_.GetServiceId(TRASH_SERVICE_KEY), hash_ids);
        if (hash_ids.size() != update.GetRow<Hashes>().size()) {
            const std::vector<Hash> hashes = definitions_.GetHashes(hash_ids);
            news_.done_in_part[&update] = {hashes.begin(), hashes.end()};
        }
    }
    files_.DeleteFiles(service_id, hash_ids);
}

void ContentUpdates::Undelete(const std::vector<HashId>& hash_ids) {
    FillScratchFiles(db_, hash_ids);
    std::vector<std::pair<HashId, int64_t>> files;
    for (auto [hash_id, timestamp] :
         db_.Query<HashId, int64_t>("SELECT hash_id, timestamp FROM mem.scratch_files CROSS JOIN current_files USING "
                                    "(hash_id) WHERE service_id = ?;",
                                    services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY))) {
        files.emplace_back(hash_id, timestamp);
    }
    files_.AddFiles(services_.GetServiceId(LOCAL_FILE_SERVICE_KEY), files);
}

void ContentUpdates::ForgetDeletedFiles(ServiceId service_id, const std::optional<Hashes>& hashes) {
    std::string condition;
    if (hashes) {
        FillScratchFiles(db_, definitions_.GetHashIds(*hashes));
        condition = " AND " + IN_SCRATCH;
    }
    db_.Execute(fmt::format("DELETE FROM deleted_files WHERE service_id = ?{};", condition), service_id);
    // A backup knows by that reason that the user has not deleted the file.
    db_.Execute(fmt::format("DELETE FROM local_file_deletion_reasons WHERE reason_id NOT IN (SELECT text_id FROM texts "
                            "WHERE text = ?){};",
                            condition),
                LOST_FILE_DELETION_REASON);
    counters_.ForgetService(service_id);
}

void ContentUpdates::AddViews(const ViewingStatsRow& row) {
    HashId hash_id = definitions_.GetHashId(row.hash);
    db_.Execute("INSERT OR IGNORE INTO file_viewing_stats VALUES (?, 0, 0, 0, 0);", hash_id);
    db_.Execute(
        "UPDATE file_viewing_stats SET preview_views = preview_views + ?, preview_viewtime = preview_viewtime + ?, "
        "media_views = media_views + ?, media_viewtime = media_viewtime + ? WHERE hash_id = ?;",
        row.preview_views, row.preview_viewtime, row.media_views, row.media_viewtime, hash_id);
}

void ContentUpdates::ApplyToURLs(const ContentUpdate& update) {
    const bool add = update.GetAction() == CONTENT_UPDATE_ADD;
    if (!add && update.GetAction() != CONTENT_UPDATE_DELETE) return;
    const auto& [urls, hashes] = update.GetRow<URLsRow>();
    FillScratchFiles(db_, definitions_.GetHashIds(hashes));
    for (const std::string& url : urls) {
        db_.Execute(
            add ? "INSERT OR IGNORE INTO url_map (hash_id, url_id) SELECT hash_id, ? FROM mem.scratch_files;"
                : "DELETE FROM url_map WHERE url_id = ? AND hash_id IN (SELECT hash_id FROM mem.scratch_files);",
            definitions_.GetURLId(url));
    }
}

// ---- tag services

void ContentUpdates::ApplyToTagService(ServiceId service_id, const std::vector<ContentUpdate>& updates) {
    MappingsChanges changes;
    for (const ContentUpdate& update : updates) {
        try {
            switch (update.GetDataType()) {
                case CONTENT_TYPE_MAPPINGS:
                    GatherMapping(service_id, update, changes);
                    break;
                case CONTENT_TYPE_TAG_SIBLINGS:
                case CONTENT_TYPE_TAG_PARENTS:
                    ApplyToTagPairs(service_id, update);
                    break;
                default:
                    break;
            }
        } catch (const SizeException&) {
            continue;  // nothing is left of the tag once it is cleaned
        }
    }
    AddGatheredPairs(service_id);
    mappings_.UpdateMappings(service_id, changes);
}

void ContentUpdates::GatherMapping(ServiceId service_id, const ContentUpdate& update, MappingsChanges& changes) {
    const auto& [tag, hashes] = update.GetRow<MappingRow>();
    TagId tag_id = definitions_.GetTagId(tag);
    MappingsChanges::Mapping mapping{tag_id, definitions_.GetHashIds(hashes)};
    news_.pending = true;
    switch (update.GetAction()) {
        case CONTENT_UPDATE_ADD:
            changes.add.push_back(std::move(mapping));
            break;
        case CONTENT_UPDATE_DELETE:
            changes.remove.push_back(std::move(mapping));
            break;
        case CONTENT_UPDATE_PEND:
            changes.pend.push_back(std::move(mapping));
            break;
        case CONTENT_UPDATE_RESCIND_PEND:
            changes.rescind_pend.push_back(std::move(mapping));
            break;
        case CONTENT_UPDATE_PETITION:
            changes.petition.push_back(
                {tag_id, std::move(mapping.hash_ids), definitions_.GetTextId(update.GetReason())});
            break;
        case CONTENT_UPDATE_RESCIND_PETITION:
            changes.rescind_petition.push_back(std::move(mapping));
            break;
        case CONTENT_UPDATE_CLEAR_DELETE_RECORD:
            mappings_.ForgetDeleted(service_id, {mapping});
            break;
        default:
            break;
    }
}

void ContentUpdates::ApplyToTagPairs(ServiceId service_id, const ContentUpdate& update) {
    const auto& [first, second] = update.GetRow<TagPairRow>();
    const TagPairs::Pair pair{definitions_.GetTagId(first), definitions_.GetTagId(second)};
    const TagPairs::Kind kind =
        update.GetDataType() == CONTENT_TYPE_TAG_SIBLINGS ? TagPairs::SIBLINGS : TagPairs::PARENTS;
    if (update.GetAction() != CONTENT_UPDATE_ADD || kind != gathered_kind_) AddGatheredPairs(service_id);
    switch (update.GetAction()) {
        case CONTENT_UPDATE_ADD:
            gathered_kind_ = kind;
            gathered_pairs_.push_back(pair);
            break;
        case CONTENT_UPDATE_DELETE:
            tag_pairs_.Delete(kind, service_id, {pair});
            break;
        case CONTENT_UPDATE_PEND:
            tag_pairs_.Propose(kind, service_id, pair, CONTENT_STATUS_PENDING, update.GetReason());
            news_.pending = true;
            break;
        case CONTENT_UPDATE_PETITION:
            tag_pairs_.Propose(kind, service_id, pair, CONTENT_STATUS_PETITIONED, update.GetReason());
            news_.pending = true;
            break;
        case CONTENT_UPDATE_RESCIND_PEND:
            tag_pairs_.Rescind(kind, service_id, pair, CONTENT_STATUS_PENDING);
            news_.pending = true;
            break;
        case CONTENT_UPDATE_RESCIND_PETITION:
            tag_pairs_.Rescind(kind, service_id, pair, CONTENT_STATUS_PETITIONED);
            news_.pending = true;
            break;
        default:
            return;
    }
    news_.parents = true;
    if (kind == TagPairs::SIBLINGS) news_.siblings = true;
}

void ContentUpdates::AddGatheredPairs(ServiceId service_id) {
    if (gathered_pairs_.empty()) return;  // else each edit of a tag would cost autocomplete its siblings in memory
    tag_pairs_.Add(gathered_kind_, service_id, std::exchange(gathered_pairs_, {}), true);
}

// ---- ratings and notes

void ContentUpdates::ApplyToRatings(ServiceId service_id, const ContentUpdate& update) {
    int64_t change = 0;
    if (update.GetAction() == CONTENT_UPDATE_ADD) {
        const auto& [rating, hashes] = update.GetRow<RatingRow>();
        FillScratchFiles(db_, definitions_.GetHashIds(hashes));
        change -=
            db_.Execute(fmt::format("DELETE FROM local_ratings WHERE service_id = ? AND {};", IN_SCRATCH), service_id);
        if (rating) {
            change += db_.Execute(
                "INSERT INTO local_ratings (service_id, hash_id, rating) SELECT ?, hash_id, ? FROM mem.scratch_files;",
                service_id, *rating);
        }
    } else if (update.GetAction() == CONTENT_UPDATE_ADVANCED) {
        const std::string& command = update.GetRow<AdvancedRow>().command;
        const std::string all_local_files = std::to_string(services_.GetServiceId(COMBINED_LOCAL_FILE_SERVICE_KEY));
        std::string condition;
        if (command == "delete_for_deleted_files") {
            condition = fmt::format(" AND hash_id IN (SELECT hash_id FROM deleted_files WHERE service_id = {})",
                                    all_local_files);
        } else if (command == "delete_for_non_local_files") {
            condition = fmt::format(" AND hash_id NOT IN (SELECT hash_id FROM current_files WHERE service_id = {})",
                                    all_local_files);
        } else if (command != "delete_for_all_files") {
            return;
        }
        change -= db_.Execute(fmt::format("DELETE FROM local_ratings WHERE service_id = ?{};", condition), service_id);
    }
    counters_.Add(service_id, SERVICE_INFO_NUM_FILES, change);
}

void ContentUpdates::SetNotes(const NotesRow& row) {
    HashId hash_id = definitions_.GetHashId(row.hash);
    db_.Execute("DELETE FROM file_notes WHERE hash_id = ?;", hash_id);
    if (!row.notes.empty()) {
        db_.Execute("INSERT INTO file_notes (hash_id, notes) VALUES (?, ?);", hash_id, row.notes);
    }
}

}  // namespace tarvel::client
