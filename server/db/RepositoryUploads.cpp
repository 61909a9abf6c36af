#include "server/db/RepositoryUploads.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/network/http/UploadedFile.h"
#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/ClientToServerUpdate.h"
#include "server/db/FileStore.h"

namespace tarvel::server {

using repository::Account;
using repository::ClientToServerUpdate;
using repository::Content;

RepositoryUploads::RepositoryUploads(Sqlite& db, MasterDefinitions& definitions, int64_t service_id)
    : db_(db),
      definitions_(definitions),
      tables_(db, definitions, service_id),
      scores_(db, service_id),
      files_(db, tables_, scores_),
      mappings_(db, tables_, scores_),
      tag_parents_(CONTENT_TYPE_TAG_PARENTS, db, tables_, scores_, mappings_),
      tag_siblings_(CONTENT_TYPE_TAG_SIBLINGS, db, tables_, scores_, mappings_) {}

RepositoryUploads::Level RepositoryUploads::GetLevel(const Account& account, ContentType content_type) {
    return {account.HasPermission(content_type, PERMISSION_ACTION_PETITION),
            account.HasPermission(content_type, PERMISSION_ACTION_CREATE),
            account.HasPermission(content_type, PERMISSION_ACTION_OVERRULE)};
}

int64_t RepositoryUploads::AddFile(const Account& account, const ContentChange& change, const UploadedFile& upload,
                                   const FileOptions& options, const FileStore& store) {
    const Level level = GetLevel(account, CONTENT_TYPE_FILES);
    const FileInfo& info = upload.info;
    if (!level.create) return 0;
    if (!level.overrule && options.free_storage && info.size > *options.free_storage) {
        throw InsufficientCredentialsException("This repository is full up and cannot take any more files!");
    }

    int64_t master_hash_id = definitions_.GetMasterHashId(upload.hash);
    store.Store(upload);
    db_.Execute(
        "INSERT OR IGNORE INTO files_info (master_hash_id, size, mime, width, height, duration, num_frames, num_words) "
        "VALUES (?, ?, ?, ?, ?, ?, ?, ?);",
        master_hash_id, info.size, info.mime, info.width, info.height, info.duration, info.num_frames, info.num_words);
    if (options.ip) {
        db_.Execute(
            fmt::format("INSERT INTO {} (master_hash_id, ip, ip_timestamp) VALUES (?, ?, ?);", tables_.ip_addresses),
            master_hash_id, *options.ip, change.timestamp);
    }
    bool added = files_.Add(tables_.GetServiceHashId(master_hash_id, change.timestamp), change, level.overrule);
    return added ? info.size : 0;
}

void RepositoryUploads::ProcessUpdate(const Account& account, const ContentChange& change,
                                      const ClientToServerUpdate& update) {
    ProcessFiles(GetLevel(account, CONTENT_TYPE_FILES), change, update);
    ProcessMappings(GetLevel(account, CONTENT_TYPE_MAPPINGS), change, update);
    for (ContentType content_type : {CONTENT_TYPE_TAG_PARENTS, CONTENT_TYPE_TAG_SIBLINGS}) {
        ProcessTagPairs(content_type, GetLevel(account, content_type), change, update);
    }
}

void RepositoryUploads::ProcessFiles(const Level& level, const ContentChange& change,
                                     const ClientToServerUpdate& update) {
    if (!level.petition) return;
    for (const auto& [content, reason] : update.GetContentDataIterator(CONTENT_TYPE_FILES, CONTENT_UPDATE_PETITION)) {
        auto service_hash_ids = FindServiceHashIds(content->GetHashes());
        if (level.overrule) {
            files_.Delete(service_hash_ids, change);
        } else {
            files_.Petition(service_hash_ids, change.account_id, definitions_.GetReasonId(reason));
        }
    }
    if (!level.overrule) return;
    for (const auto& [content, _] : update.GetContentDataIterator(CONTENT_TYPE_FILES, CONTENT_UPDATE_DENY_PETITION)) {
        files_.DenyPetitions(FindServiceHashIds(content->GetHashes()), change);
    }
}

void RepositoryUploads::ProcessMappings(const Level& level, const ContentChange& change,
                                        const ClientToServerUpdate& update) {
    auto get_contents = [&](ContentUpdateAction action) {
        return update.GetContentDataIterator(CONTENT_TYPE_MAPPINGS, action);
    };
    auto get_tag_id = [&](const Content& content) {
        return definitions_.GetMasterTagId(std::get<Content::Mappings>(content.GetContentData()).first);
    };
    if (!level.petition) return;
    if (level.create) {
        for (const auto& [content, _] : get_contents(CONTENT_UPDATE_PEND)) {
            mappings_.Add(tables_.GetServiceTagId(get_tag_id(*content), change.timestamp),
                          GetServiceHashIds(content->GetHashes(), change.timestamp), change, level.overrule);
        }
    }
    for (const auto& [content, reason] : get_contents(CONTENT_UPDATE_PETITION)) {
        auto service_tag_id = tables_.FindServiceTagId(get_tag_id(*content));
        if (!service_tag_id) continue;
        auto service_hash_ids = FindServiceHashIds(content->GetHashes());
        if (level.overrule) {
            mappings_.Delete(*service_tag_id, service_hash_ids, change);
        } else {
            mappings_.Petition(*service_tag_id, service_hash_ids, change.account_id, definitions_.GetReasonId(reason));
        }
    }
    if (!level.overrule) return;
    for (const auto& [content, _] : get_contents(CONTENT_UPDATE_DENY_PETITION)) {
        auto service_tag_id = tables_.FindServiceTagId(get_tag_id(*content));
        if (service_tag_id) mappings_.DenyPetitions(*service_tag_id, FindServiceHashIds(content->GetHashes()), change);
    }
}

void RepositoryUploads::ProcessTagPairs(ContentType content_type, const Level& level, const ContentChange& change,
                                        const ClientToServerUpdate& update) {
    RepositoryTagPairs& pairs = content_type == CONTENT_TYPE_TAG_PARENTS ? tag_parents_ : tag_siblings_;
    auto for_each = [&](ContentUpdateAction action, auto process) {
        for (const auto& [content, reason] : update.GetContentDataIterator(content_type, action)) {
            const auto& [first, second] = std::get<Content::TagPair>(content->GetContentData());
            int64_t first_id = definitions_.GetMasterTagId(first);
            process(RepositoryTagPairs::Pair(first_id, definitions_.GetMasterTagId(second)), reason);
        }
    };
    using Pair = RepositoryTagPairs::Pair;

    auto process_petitions = [&] {
        for_each(CONTENT_UPDATE_PETITION, [&](const Pair& pair, const std::string& reason) {
            if (level.overrule) {
                pairs.Delete(pair, change);
            } else {
                pairs.Petition(pair, change.account_id, definitions_.GetReasonId(reason));
            }
        });
    };

    if (!level.petition) return;
    // A tag has one sibling, so the old pair must go before the one that replaces it is added.
    if (content_type == CONTENT_TYPE_TAG_SIBLINGS) process_petitions();
    for_each(CONTENT_UPDATE_PEND, [&](const Pair& pair, const std::string& reason) {
        if (!level.create || (!level.overrule && pairs.WouldReplace(pair))) {
            pairs.Pend(pair, change.account_id, definitions_.GetReasonId(reason));
            return;
        }
        auto added = pairs.Add(pair, change, level.overrule);
        // What has the child has the parent.
        if (added && content_type == CONTENT_TYPE_TAG_PARENTS) {
            mappings_.AddToFilesOf(added->first, added->second, change);
        }
    });
    if (content_type == CONTENT_TYPE_TAG_PARENTS) process_petitions();
    if (!level.overrule) return;
    for_each(CONTENT_UPDATE_DENY_PEND, [&](const Pair& pair, const std::string&) { pairs.DenyPends(pair, change); });
    for_each(CONTENT_UPDATE_DENY_PETITION,
             [&](const Pair& pair, const std::string&) { pairs.DenyPetitions(pair, change); });
}

std::vector<int64_t> RepositoryUploads::FindServiceHashIds(const std::vector<Hash>& hashes) {
    std::vector<int64_t> ids;
    for (const Hash& hash : hashes) {
        auto master_hash_id = definitions_.FindMasterHashId(hash);
        auto service_hash_id = master_hash_id ? tables_.FindServiceHashId(*master_hash_id) : std::nullopt;
        if (service_hash_id) ids.push_back(*service_hash_id);
    }
    return ids;
}

std::vector<int64_t> RepositoryUploads::GetServiceHashIds(const std::vector<Hash>& hashes, int64_t timestamp) {
    std::vector<int64_t> ids;
    ids.reserve(hashes.size());
    for (const Hash& hash : hashes) {
        // All clients would receive it.
        if (hash.size() != SHA256_SIZE) throw BadRequestException("That is not the hash of a file!");
        ids.push_back(tables_.GetServiceHashId(definitions_.GetMasterHashId(hash), timestamp));
    }
    return ids;
}

}  // namespace tarvel::server
