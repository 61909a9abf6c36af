#include "client/db/tags/TagPairs.h"

#include <algorithm>
#include <iterator>
#include <unordered_map>

#include <fmt/format.h>

#include "client/core/ClientConstants.h"
#include "client/core/Topics.h"
#include "client/core/tag_rules/TagCensorshipManager.h"
#include "client/db/common/LongJobMessage.h"
#include "client/db/common/Publications.h"
#include "client/db/common/ScratchFiles.h"
#include "foundation/base/Globals.h"
#include "foundation/runtime/database/SqliteYaml.h"

namespace tarvel::client {

namespace {

constexpr size_t MAPPINGS_AT_ONCE = 10000;  // so that the user can stop between them

struct PairTable {
    std::string pairs;
    std::string petitions;
    std::string first;
    std::string second;
};

const PairTable& GetTable(TagPairs::Kind kind) {
    static const PairTable siblings{"tag_siblings", "tag_sibling_petitions", "bad_tag_id", "good_tag_id"};
    static const PairTable parents{"tag_parents", "tag_parent_petitions", "child_tag_id", "parent_tag_id"};
    return kind == TagPairs::SIBLINGS ? siblings : parents;
}

// Every tag that is one or more steps away from the given ones. next(tag id) tells where one step leads.
template <class Next>
std::set<TagId> Follow(std::vector<TagId> tag_ids, const Next& next) {
    std::set<TagId> found;
    for (size_t i = 0; i < tag_ids.size(); ++i) {
        for (TagId tag_id : next(tag_ids[i])) {
            if (found.insert(tag_id).second) tag_ids.push_back(tag_id);
        }
    }
    return found;
}

}  // namespace

void TagPairs::ServeActions(ActionHandlers& actions) {
    actions.Serve(action::tag_siblings, [this](const auto& service_key) { return GetPairs(SIBLINGS, service_key); });
    actions.Serve(action::tag_parents, [this](const auto& service_key) { return GetPairs(PARENTS, service_key); });
    actions.Serve(action::tag_censorship, &TagPairs::GetCensorship, this);
    actions.Serve(action::write_tag_censorship, &TagPairs::SetCensorship, this);
}

void TagPairs::ForgetCached() {
    sibling_links_.clear();
    good_to_bad_.reset();
}

// ---- current and deleted pairs

void TagPairs::Add(Kind kind, ServiceId service_id, const std::vector<Pair>& pairs, bool make_content_updates) {
    const PairTable& table = GetTable(kind);
    const std::string insert = fmt::format("INSERT INTO {} (service_id, {}, {}, status) VALUES (?, ?, ?, ?);",
                                           table.pairs, table.first, table.second);
    const std::string is_current =
        fmt::format("SELECT 1 FROM {} WHERE service_id = ? AND {} = ? AND {} = ? AND status = ?;", table.pairs,
                    table.first, table.second);
    for (const auto& [first, second] : pairs) {
        RescindExactly(kind, service_id, {first, second}, CONTENT_STATUS_PENDING);
        // A repository publishes a sibling once more when it refuses another one. That is no answer to what the user
        // has not sent yet.
        if (!db_.QueryOne<int>(is_current, service_id, first, second, CONTENT_STATUS_CURRENT)) {
            Rescind(kind, service_id, {first, second}, CONTENT_STATUS_PENDING);
        }
        if (kind == SIBLINGS) {
            db_.Execute("DELETE FROM tag_siblings WHERE service_id = ? AND bad_tag_id = ?;", service_id, first);
            if (good_to_bad_) good_to_bad_->emplace(second, first);
        } else {
            db_.Execute("DELETE FROM tag_parents WHERE service_id = ? AND child_tag_id = ? AND parent_tag_id = ?;",
                        service_id, first, second);
        }
        db_.Execute(insert, service_id, first, second, CONTENT_STATUS_CURRENT);
    }
    // A repository's server adds the parents to the files, and sends them with its next update.
    if (services_.GetServiceType(service_id) == TAG_REPOSITORY) return;
    std::set<TagId> tag_ids;
    for (const auto& [first, second] : pairs) tag_ids.insert(first);
    FillInParents(service_id, tag_ids, make_content_updates);
}

void TagPairs::Delete(Kind kind, ServiceId service_id, const std::vector<Pair>& pairs) {
    const PairTable& table = GetTable(kind);
    const std::string remove = fmt::format("DELETE FROM {} WHERE service_id = ? AND {} = ? AND {} = ?;", table.pairs,
                                           table.first, table.second);
    const std::string insert = fmt::format("REPLACE INTO {} (service_id, {}, {}, status) VALUES (?, ?, ?, ?);",
                                           table.pairs, table.first, table.second);
    for (const auto& [first, second] : pairs) {
        // Whoever changes a sibling adds the new pair before the old one is deleted: a new good tag stays.
        db_.Execute(remove, service_id, first, second);
        RescindExactly(kind, service_id, {first, second}, CONTENT_STATUS_PETITIONED);
        db_.Execute(insert, service_id, first, second, CONTENT_STATUS_DELETED);
    }
}

// ---- pending and petitioned pairs

void TagPairs::Propose(Kind kind, ServiceId service_id, const Pair& pair, ContentStatus status,
                       const std::string& reason) {
    if (kind == SIBLINGS) sibling_links_.clear();
    const PairTable& table = GetTable(kind);
    db_.Execute(fmt::format("DELETE FROM {} WHERE service_id = ? AND {} = ? AND {} = ?;", table.petitions, table.first,
                            table.second),
                service_id, pair.first, pair.second);
    db_.Execute(fmt::format("REPLACE INTO {} (service_id, {}, {}, status, reason_id) VALUES (?, ?, ?, ?, ?);",
                            table.petitions, table.first, table.second),
                service_id, pair.first, pair.second, status, definitions_.GetTextId(reason));
}

void TagPairs::Rescind(Kind kind, ServiceId service_id, const Pair& pair, ContentStatus status) {
    if (kind == PARENTS) return RescindExactly(kind, service_id, pair, status);
    sibling_links_.clear();
    db_.Execute("DELETE FROM tag_sibling_petitions WHERE service_id = ? AND bad_tag_id = ? AND status = ?;", service_id,
                pair.first, status);
}

void TagPairs::RescindExactly(Kind kind, ServiceId service_id, const Pair& pair, ContentStatus status) {
    if (kind == SIBLINGS) sibling_links_.clear();
    const PairTable& table = GetTable(kind);
    db_.Execute(fmt::format("DELETE FROM {} WHERE service_id = ? AND {} = ? AND {} = ? AND status = ?;",
                            table.petitions, table.first, table.second),
                service_id, pair.first, pair.second, status);
}

// ---- what follows from them

std::vector<TagId> TagPairs::GetCurrentPartners(Kind kind, TagId first) {
    const PairTable& table = GetTable(kind);
    return db_.QueryList<TagId>(
        fmt::format("SELECT {} FROM services CROSS JOIN {} USING (service_id) WHERE {} = ? AND status = ?;",
                    table.second, table.pairs, table.first),
        first, CONTENT_STATUS_CURRENT);
}

std::vector<TagId> TagPairs::GetCurrentSiblings(TagId tag_id) {
    if (!good_to_bad_) {
        std::unordered_multimap<TagId, TagId> all;
        for (auto [good, bad] : db_.Query<TagId, TagId>(
                 "SELECT good_tag_id, bad_tag_id FROM tag_siblings WHERE status = ?;", CONTENT_STATUS_CURRENT)) {
            all.emplace(good, bad);
        }
        good_to_bad_ = std::move(all);
    }
    std::vector<TagId> siblings = GetCurrentPartners(SIBLINGS, tag_id);
    for (auto [pair, end] = good_to_bad_->equal_range(tag_id); pair != end; ++pair) {
        if (std::ranges::count(GetCurrentPartners(SIBLINGS, pair->second), tag_id) > 0)
            siblings.push_back(pair->second);
    }
    return siblings;
}

void TagPairs::FillInParents(ServiceId service_id, const std::set<TagId>& tag_ids, bool make_content_updates) {
    std::optional<LongJobMessage> message;  // a repository's updates come in small pieces, under a popup of their own
    if (make_content_updates) message.emplace(publisher_, nullptr, "adding tag siblings and parents", std::nullopt);
    auto check_cancelled = [&] {
        // At the client's end it goes on: the user has asked for these pairs.
        if (message && message->ShouldStop() && !TG::program_is_shutting_down) {
            throw CancelledException("You cancelled the adding of tag siblings and parents, so none was added.");
        }
    };
    std::vector<Family> families;
    std::unordered_map<TagId, size_t> families_of_tags;
    for (TagId tag_id : tag_ids) {
        if (families_of_tags.contains(tag_id)) continue;
        check_cancelled();
        Family family{Follow({tag_id}, [this](TagId other) { return GetCurrentSiblings(other); }), {}};
        family.tags.insert(tag_id);
        for (TagId member : family.tags) families_of_tags[member] = families.size();
        family.parents = Follow({family.tags.begin(), family.tags.end()},
                                [this](TagId child) { return GetCurrentPartners(PARENTS, child); });
        families.push_back(std::move(family));
    }

    std::set<size_t> waiting;
    int64_t num_waiting = 0;  // parents
    auto add_waiting = [&](size_t index) {
        if (waiting.insert(index).second) num_waiting += std::ssize(families[index].parents);
    };
    for (size_t i = 0; i < families.size(); ++i) add_waiting(i);
    const int64_t total = num_waiting;
    while (!waiting.empty()) {
        const Family& family = families[waiting.extract(waiting.begin()).value()];
        auto report = [&](int64_t num_done) {
            check_cancelled();
            if (message) message->Show("", std::max<int64_t>(total - num_waiting + num_done, 0), total);
        };
        const std::vector<TagId> added = AddParents(service_id, family, make_content_updates, report);
        num_waiting -= std::ssize(family.parents);
        for (TagId parent : added) {
            // More files have a tag of that family now, so they get its parents as well.
            if (auto found = families_of_tags.find(parent); found != families_of_tags.end()) add_waiting(found->second);
        }
    }
}

std::vector<TagId> TagPairs::AddParents(ServiceId service_id, const Family& family, bool make_content_updates,
                                        const std::function<void(int64_t)>& report) {
    if (family.parents.empty()) return {};
    const std::string current = GenerateMappingsTableNames(service_id).current;
    FillScratchFiles(db_, db_.SelectFromList<HashId>(
                              fmt::format("SELECT hash_id FROM {} WHERE tag_id IN {{}};", current), family.tags));
    const std::string select_lacking = fmt::format(
        "SELECT hash_id FROM mem.scratch_files AS files WHERE NOT EXISTS (SELECT 1 FROM {} AS other WHERE other.tag_id "
        "= ? AND other.hash_id = files.hash_id);",
        current);
    MappingsChanges changes;
    std::vector<TagId> added;
    for (TagId parent : family.parents) {
        std::vector<HashId> hash_ids = db_.QueryList<HashId>(select_lacking, parent);
        if (hash_ids.empty()) continue;
        changes.add.push_back({parent, std::move(hash_ids)});
        added.push_back(parent);
    }
    const int64_t num_complete = std::ssize(family.parents) - std::ssize(added);
    report(num_complete);
    MappingsChanges piece;
    size_t size = 0;
    for (size_t i = 0; i < added.size(); ++i) {
        piece.add.push_back(changes.add[i]);
        size += changes.add[i].hash_ids.size();
        if (size < MAPPINGS_AT_ONCE && i + 1 < added.size()) continue;
        mappings_.UpdateMappings(service_id, std::exchange(piece, {}));
        size = 0;
        report(num_complete + static_cast<int64_t>(i) + 1);
    }
    if (!make_content_updates || added.empty()) return added;
    std::vector<ContentUpdate> updates;
    for (const auto& [parent, hash_ids] : changes.add) {
        std::vector<Hash> hashes = definitions_.GetHashes(hash_ids);
        updates.emplace_back(CONTENT_TYPE_MAPPINGS, CONTENT_UPDATE_ADD,
                             MappingRow{definitions_.GetTag(parent).str(), Hashes(hashes.begin(), hashes.end())});
    }
    pub_content_updates_after_commit(
        after_job_, std::make_shared<const ServiceKeysToContentUpdates>(
                        ServiceKeysToContentUpdates{{services_.GetServiceKey(service_id), std::move(updates)}}));
    return added;
}

// Each key stroke in a tag box asks this for thousands of tags, and the table has no index of good tags.
const TagPairs::Links& TagPairs::GetSiblingLinks(ServiceId service_id) {
    std::vector<ServiceId> tag_services = services_.GetTagServiceIds();  // pairs go with their service
    if (tag_services != linked_services_) sibling_links_.clear();
    linked_services_ = std::move(tag_services);
    auto known = sibling_links_.find(service_id);
    if (known != sibling_links_.end()) return known->second;
    bool of_all = services_.GetServiceType(service_id) == COMBINED_TAG;
    Links links;
    for (auto [bad, good] : db_.Query<TagId, TagId>(
             "SELECT bad_tag_id, good_tag_id FROM tag_siblings WHERE ?1 OR service_id = ?2 UNION "
             "SELECT bad_tag_id, good_tag_id FROM tag_sibling_petitions WHERE status = ?3 AND (?1 OR service_id = ?2);",
             of_all, service_id, CONTENT_STATUS_PENDING)) {
        links.emplace_back(bad, good);
        links.emplace_back(good, bad);
    }
    std::ranges::sort(links);
    return sibling_links_[service_id] = std::move(links);
}

std::set<TagId> TagPairs::GetSiblings(ServiceId service_id, const std::vector<TagId>& tag_ids) {
    const Links& links = GetSiblingLinks(service_id);
    std::set<TagId> found;
    if (links.empty()) return found;
    std::vector<TagId> given = tag_ids;
    std::ranges::sort(given);
    for (std::vector<TagId> frontier = given; !frontier.empty();) {
        std::vector<TagId> next;
        for (TagId tag_id : frontier) {
            auto link = std::ranges::lower_bound(links, std::pair(tag_id, TagId{0}));
            for (; link != links.end() && link->first == tag_id; ++link) {
                if (!std::ranges::binary_search(given, link->second) && found.insert(link->second).second) {
                    next.push_back(link->second);
                }
            }
        }
        frontier = std::move(next);
    }
    return found;
}

// ---- reading

ServiceKeysToStatusesToPairs TagPairs::GetPairs(Kind kind, const std::optional<ServiceKey>& service_key) {
    const TagCensorshipManager* censorship = client_.GetTagCensorship();
    auto get_allowed = [&](ServiceId service_id) {
        StatusesToPairs pairs = GetPairsOf(kind, service_id);
        return censorship ? censorship->FilterStatusesToPairs(services_.GetServiceKey(service_id), std::move(pairs))
                          : pairs;
    };
    if (service_key) return {{*service_key, get_allowed(services_.GetServiceId(*service_key))}};
    ServiceKeysToStatusesToPairs result;
    const PairTable& table = GetTable(kind);
    for (ServiceId service_id : db_.QueryList<ServiceId>(
             fmt::format("SELECT service_id FROM {} UNION SELECT service_id FROM {};", table.pairs, table.petitions))) {
        if (services_.HasService(service_id)) {
            // Censorship itself has to know which tags are shown as a hidden one.
            result.emplace(services_.GetServiceKey(service_id),
                           kind == SIBLINGS ? GetPairsOf(kind, service_id) : get_allowed(service_id));
            continue;
        }
        for (const std::string& name : {table.pairs, table.petitions}) {
            db_.Execute(fmt::format("DELETE FROM {} WHERE service_id = ?;", name), service_id);
        }
    }
    return result;
}

StatusesToPairs TagPairs::GetPairsOf(Kind kind, ServiceId service_id) {
    const PairTable& table = GetTable(kind);
    const auto rows = db_.QueryList<ContentStatus, TagId, TagId>(
        fmt::format(
            "SELECT status, {0}, {1} FROM {2} WHERE service_id = ?1 UNION SELECT status, {0}, {1} FROM {3} WHERE "
            "service_id = ?1;",
            table.first, table.second, table.pairs, table.petitions),
        service_id);
    std::vector<TagId> tag_ids;
    for (const auto& [status, first, second] : rows) tag_ids.insert(tag_ids.end(), {first, second});
    const std::vector<TagText> tags = definitions_.GetTags(tag_ids);
    StatusesToPairs result;
    for (size_t i = 0; i < rows.size(); ++i) {
        result[std::get<ContentStatus>(rows[i])].emplace(tags[2 * i].str(), tags[2 * i + 1].str());
    }
    return result;
}

// ---- hidden tags

std::vector<TagCensorshipRule> TagPairs::GetCensorship(const std::optional<ServiceKey>& service_key) {
    std::vector<TagCensorshipRule> rules;
    for (const auto& [service_id, blacklist, tags] :
         db_.QueryList<ServiceId, bool, YamlValue>("SELECT service_id, blacklist, tags FROM tag_censorship;")) {
        if (!services_.HasService(service_id)) continue;
        const ServiceKey& key = services_.GetServiceKey(service_id);
        if (!service_key || *service_key == key) rules.push_back({key, blacklist, tags.As<std::set<std::string>>()});
    }
    if (service_key && rules.empty()) rules.push_back({*service_key, true, {}});
    return rules;
}

void TagPairs::SetCensorship(const std::vector<TagCensorshipRule>& rules) {
    db_.Execute("DELETE FROM tag_censorship;");
    for (const auto& [service_key, blacklist, tags] : rules) {
        db_.Execute("INSERT INTO tag_censorship (service_id, blacklist, tags) VALUES (?, ?, ?);",
                    services_.GetServiceId(service_key), blacklist, YamlValue(tags));
    }
    after_job_.pub(topic::notify_new_tag_censorship);
}

}  // namespace tarvel::client
