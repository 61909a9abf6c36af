#include "server/db/RepositoryPetitions.h"

#include <algorithm>
#include <tuple>

#include <fmt/format.h>

#include "foundation/base/text/Tags.h"
#include "foundation/network/repository/Account.h"
#include "foundation/network/repository/Petition.h"
#include "server/db/PetitionScores.h"

namespace tarvel::server {

using repository::Content;
using repository::ContentPtr;
using repository::Petition;

namespace {

constexpr size_t MAX_SOURCES = 100;
constexpr size_t MAX_COUNTED = 1000;
constexpr int64_t MAX_COUNTED_MAPPINGS = 5000;

// Of one petition, because clients refuse very large answers. What is left comes as the next petition.
constexpr size_t MAX_ROWS = 50000;

// The first distinct values of an index's columns. Jumps from one to the next, so it takes no longer for an account
// that petitioned a million mappings.
std::vector<std::pair<int64_t, int64_t>> GetSources(Sqlite& db, const std::string& table, size_t max) {
    std::vector<std::pair<int64_t, int64_t>> sources;
    std::pair<int64_t, int64_t> last(-1, -1);
    while (sources.size() < max) {
        auto next =
            db.QueryOne<int64_t, int64_t>(fmt::format("SELECT account_id, reason_id FROM {} WHERE (account_id, "
                                                      "reason_id) > (?, ?) ORDER BY account_id, reason_id LIMIT 1;",
                                                      table),
                                          last.first, last.second);
        if (!next) break;
        last = {std::get<0>(*next), std::get<1>(*next)};
        sources.push_back(last);
    }
    return sources;
}

// The same with the tag.
size_t CountMappingSources(Sqlite& db, const std::string& table, size_t max) {
    size_t count = 0;
    std::tuple<int64_t, int64_t, int64_t> last(-1, -1, -1);
    for (; count < max; ++count) {
        auto next = db.QueryOne<int64_t, int64_t, int64_t>(
            fmt::format("SELECT account_id, reason_id, service_tag_id FROM {} WHERE (account_id, reason_id, "
                        "service_tag_id) > (?, ?, ?) ORDER BY account_id, reason_id, service_tag_id LIMIT 1;",
                        table),
            std::get<0>(last), std::get<1>(last), std::get<2>(last));
        if (!next) break;
        last = *next;
    }
    return count;
}

// Mappings that one moderator judges together: of tags with about as many files.
int GetWeightClass(size_t num_hashes) {
    return num_hashes == 1 ? 0 : num_hashes < 10 ? 1 : num_hashes < 50 ? 2 : 3;
}

}  // namespace

RepositoryPetitions::RepositoryPetitions(Sqlite& db, MasterDefinitions& definitions, int64_t service_id,
                                         GetAccount get_account)
    : db_(db),
      definitions_(definitions),
      service_id_(service_id),
      get_account_(std::move(get_account)),
      tables_(db, definitions, service_id) {}

std::shared_ptr<Petition> RepositoryPetitions::GetPetition(ContentType content_type, ContentStatus status) {
    switch (content_type) {
        case CONTENT_TYPE_FILES:
            return GetFilesPetition();
        case CONTENT_TYPE_MAPPINGS:
            return GetMappingsPetition();
        case CONTENT_TYPE_TAG_PARENTS:
        case CONTENT_TYPE_TAG_SIBLINGS:
            return GetTagPairsPetition(content_type, status);
        default:
            throw BadRequestException("There are no petitions for that type of content!");
    }
}

RepositoryPetitions::Source RepositoryPetitions::PickSource(const std::string& table) {
    auto sources = GetSources(db_, table, MAX_SOURCES);
    if (sources.empty()) throw NotFoundException("No petitions!");
    auto [account_id, reason_id] = sources[std::uniform_int_distribution<size_t>(0, sources.size() - 1)(random_)];
    return {account_id, reason_id};
}

std::shared_ptr<Petition> RepositoryPetitions::MakePetition(ContentUpdateAction action, const Source& source,
                                                            std::vector<ContentPtr> contents) {
    return std::make_shared<Petition>(action, get_account_(source.account_id), definitions_.GetReason(source.reason_id),
                                      std::move(contents));
}

std::shared_ptr<Petition> RepositoryPetitions::GetFilesPetition() {
    Source source = PickSource(tables_.petitioned_files);
    auto hashes =
        db_.QueryList<Hash>(fmt::format("SELECT hash FROM {} CROSS JOIN {} USING (service_hash_id) CROSS JOIN hashes "
                                        "USING (master_hash_id) WHERE account_id = ? AND reason_id = ? LIMIT {};",
                                        tables_.petitioned_files, tables_.hash_id_map, MAX_ROWS),
                            source.account_id, source.reason_id);
    return MakePetition(CONTENT_UPDATE_PETITION, source,
                        {std::make_shared<Content>(CONTENT_TYPE_FILES, std::move(hashes))});
}

std::shared_ptr<Petition> RepositoryPetitions::GetMappingsPetition() {
    constexpr size_t MAX_CONTENTS = 500;

    Source source = PickSource(tables_.petitioned_mappings);
    std::map<int64_t, std::vector<int64_t>> hash_ids_by_tag;
    for (auto [service_tag_id, service_hash_id] : db_.Query<int64_t, int64_t>(
             fmt::format("SELECT service_tag_id, service_hash_id FROM {} WHERE account_id = ? AND reason_id = ?;",
                         tables_.petitioned_mappings),
             source.account_id, source.reason_id)) {
        hash_ids_by_tag[service_tag_id].push_back(service_hash_id);
    }
    std::vector<std::pair<int64_t, std::vector<int64_t>>> groups(hash_ids_by_tag.begin(), hash_ids_by_tag.end());
    std::ranges::shuffle(groups, random_);

    // The first tag decides what goes with it.
    const int weight_class = GetWeightClass(groups.front().second.size());
    std::optional<std::string> tag_namespace;
    std::vector<ContentPtr> contents;
    size_t num_hashes = 0;
    for (auto& [service_tag_id, service_hash_ids] : groups) {
        if (GetWeightClass(service_hash_ids.size()) != weight_class) continue;
        std::string tag = definitions_.GetTag(tables_.GetMasterTagId(service_tag_id));
        if (!tag_namespace) tag_namespace = SplitTag(tag).first;
        if (SplitTag(tag).first != *tag_namespace) continue;

        if (service_hash_ids.size() > MAX_ROWS) service_hash_ids.resize(MAX_ROWS);
        std::vector<Hash> hashes;
        for (int64_t master_hash_id : tables_.GetMasterHashIds(service_hash_ids)) {
            hashes.push_back(definitions_.GetHash(master_hash_id));
        }
        num_hashes += hashes.size();
        contents.push_back(
            std::make_shared<Content>(CONTENT_TYPE_MAPPINGS, Content::Mappings(std::move(tag), std::move(hashes))));
        if (contents.size() > MAX_CONTENTS || num_hashes > MAX_ROWS) break;
    }
    return MakePetition(CONTENT_UPDATE_PETITION, source, std::move(contents));
}

std::shared_ptr<Petition> RepositoryPetitions::GetTagPairsPetition(ContentType content_type, ContentStatus status) {
    const bool parents = content_type == CONTENT_TYPE_TAG_PARENTS;
    const bool pending = status == CONTENT_STATUS_PENDING;
    const std::string& table = pending ? (parents ? tables_.pending_tag_parents : tables_.pending_tag_siblings)
                                       : (parents ? tables_.petitioned_tag_parents : tables_.petitioned_tag_siblings);
    const std::string kind = pending ? "_master_tag_id" : "_service_tag_id";
    auto get_tag = [&](int64_t id) { return definitions_.GetTag(pending ? id : tables_.GetMasterTagId(id)); };

    Source source = PickSource(table);
    auto rows = db_.QueryList<int64_t, int64_t>(
        fmt::format("SELECT {} FROM {} WHERE account_id = ? AND reason_id = ?;",
                    parents ? fmt::format("child{}, parent{}", kind, kind) : fmt::format("bad{}, good{}", kind, kind),
                    table),
        source.account_id, source.reason_id);

    std::optional<std::string> tag_namespace;  // of the second tags
    std::vector<ContentPtr> contents;
    for (const auto& [first_id, second_id] : rows) {
        std::string second = get_tag(second_id);
        if (!tag_namespace) tag_namespace = SplitTag(second).first;
        if (SplitTag(second).first != *tag_namespace) continue;
        contents.push_back(std::make_shared<Content>(content_type, Content::TagPair(get_tag(first_id), second)));
        if (contents.size() == MAX_ROWS) break;
    }
    return MakePetition(pending ? CONTENT_UPDATE_PEND : CONTENT_UPDATE_PETITION, source, std::move(contents));
}

std::vector<PetitionCount> RepositoryPetitions::GetNumPetitions(const repository::Account& account) {
    std::vector<PetitionCount> counts;
    auto may_see = [&](ContentType type) { return account.HasPermission(type, PERMISSION_ACTION_OVERRULE); };
    auto add = [&](ContentType content_type, ContentStatus status, size_t count) {
        counts.emplace_back(content_type, status, static_cast<int64_t>(count));
    };
    auto count = [&](const std::string& table) { return GetSources(db_, table, MAX_COUNTED).size(); };

    if (may_see(CONTENT_TYPE_FILES)) {
        add(CONTENT_TYPE_FILES, CONTENT_STATUS_PETITIONED, count(tables_.petitioned_files));
    }
    if (may_see(CONTENT_TYPE_MAPPINGS)) {
        add(CONTENT_TYPE_MAPPINGS, CONTENT_STATUS_PETITIONED,
            CountMappingSources(db_, tables_.petitioned_mappings, MAX_COUNTED));
    }
    if (may_see(CONTENT_TYPE_TAG_PARENTS)) {
        add(CONTENT_TYPE_TAG_PARENTS, CONTENT_STATUS_PENDING, count(tables_.pending_tag_parents));
        add(CONTENT_TYPE_TAG_PARENTS, CONTENT_STATUS_PETITIONED, count(tables_.petitioned_tag_parents));
    }
    if (may_see(CONTENT_TYPE_TAG_SIBLINGS)) {
        add(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PENDING, count(tables_.pending_tag_siblings));
        add(CONTENT_TYPE_TAG_SIBLINGS, CONTENT_STATUS_PETITIONED, count(tables_.petitioned_tag_siblings));
    }
    return counts;
}

std::pair<std::string, int64_t> RepositoryPetitions::GetIP(const Hash& hash) {
    auto master_hash_id = definitions_.FindMasterHashId(hash);
    auto row = db_.QueryOne<std::string, int64_t>(
        fmt::format("SELECT ip, ip_timestamp FROM {} WHERE master_hash_id = ? LIMIT 1;", tables_.ip_addresses),
        master_hash_id);
    if (!row) throw NotFoundException("Did not find ip information for that hash.");
    return {std::get<0>(*row), std::get<1>(*row)};
}

std::map<std::string, int64_t> RepositoryPetitions::GetAccountInfo(int64_t account_id) {
    auto files = db_.QueryOne<int64_t, int64_t>(
        fmt::format("SELECT COUNT(*), COALESCE(SUM(size), 0) FROM {} CROSS JOIN {} USING (service_hash_id) CROSS JOIN "
                    "files_info USING (master_hash_id) WHERE account_id = ?;",
                    tables_.current_files, tables_.hash_id_map),
        account_id);
    auto num_mappings =
        db_.QueryOne<int64_t>(fmt::format("SELECT COUNT(*) FROM (SELECT 1 FROM {} WHERE account_id = ? LIMIT {});",
                                          tables_.current_mappings, MAX_COUNTED_MAPPINGS),
                              account_id);
    return {{"num_files", std::get<0>(*files)},
            {"num_files_bytes", std::get<1>(*files)},
            {"num_mappings", *num_mappings},
            {"petition_score", PetitionScores(db_, service_id_).Get(account_id)}};
}

}  // namespace tarvel::server
