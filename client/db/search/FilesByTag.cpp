#include "client/db/search/FilesByTag.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include <fmt/format.h>

#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/db/common/Schema.h"
#include "client/db/tags/TagWildcards.h"
#include "foundation/base/text/Tags.h"
#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::client {

namespace {

// Finding one row by its key takes about as long as reading so many that stand side by side.
constexpr int64_t LOOKUP_COST = 8;
constexpr size_t MAX_TAGS_TO_COUNT = 1024;
constexpr size_t MAX_FILES_TO_LOOK_UP = 25600;
constexpr size_t MAX_FILES_IN_MEMORY_TABLE = 50000;  // filling it cannot be cancelled

std::vector<TagId> Sorted(std::vector<TagId> tag_ids) {
    std::ranges::sort(tag_ids);
    tag_ids.erase(std::ranges::unique(tag_ids).begin(), tag_ids.end());
    return tag_ids;
}

}  // namespace

FilesByTag::Domain FilesByTag::GetDomain(const ServiceKey& file_service_key, const ServiceKey& tag_service_key,
                                         bool include_current, bool include_pending) {
    Domain domain;
    domain.tag_service_key = tag_service_key;
    auto file_service_id = services_.FindServiceId(file_service_key);
    domain.is_within_files = file_service_id && Contains(AUTOCOMPLETE_CACHE_SPECIFIC_FILE_SERVICES,
                                                         services_.GetServiceType(*file_service_id));
    size_t used_services = 0;
    for (ServiceId tag_service_id : services_.GetTagServiceIds()) {
        if (tag_service_key != COMBINED_TAG_SERVICE_KEY && tag_service_key != services_.GetServiceKey(tag_service_id)) {
            continue;
        }
        MappingsTableNames names = GenerateMappingsTableNames(tag_service_id);
        std::string counts = GenerateCombinedFilesMappingsCacheTableName(tag_service_id);
        std::string files = "external_master.hashes";
        if (domain.is_within_files) {
            auto specific = GenerateSpecificMappingsCacheTableNames(*file_service_id, tag_service_id);
            names.current = specific.current;
            names.pending = specific.pending;
            counts = specific.ac;
            files = specific.files;
        }
        size_t before = domain.mappings.size();
        if (include_current && !TableIsEmpty(db_, names.current)) domain.mappings.push_back(names.current);
        if (include_pending && !TableIsEmpty(db_, names.pending)) domain.mappings.push_back(names.pending);
        if (domain.mappings.size() == before) continue;
        ++used_services;
        domain.counts.push_back(counts);
        domain.files = {files};  // the same files for each tag service
    }
    // On one service no file has a tag both current and pending.
    domain.counts_each_tag_once = used_services <= 1;
    return domain;
}

// ---- tags

std::vector<TagId> FilesByTag::GetTagIds(const Domain& domain, std::string_view tag) {
    const std::string searched = CleanTag(tag);
    const auto [tag_namespace, subtag] = SplitTag(searched);
    std::vector<TagId> tag_ids;
    std::vector<std::string> names;
    if (!tag_namespace.empty()) {
        if (auto tag_id = definitions_.FindTagId(searched)) tag_ids.push_back(*tag_id);
        names.push_back(searched);
    } else if (auto subtag_id = definitions_.FindSubtagId(subtag)) {
        for (const auto& [tag_id, its_namespace] : db_.Query<TagId, std::string>(
                 "SELECT tag_id, namespace FROM tags CROSS JOIN namespaces USING (namespace_id) WHERE subtag_id = ?;",
                 *subtag_id)) {
            tag_ids.push_back(tag_id);
            names.push_back(CombineTag(its_namespace, subtag));
        }
    }
    if (const TagSiblingsManager* siblings = client_.GetTagSiblings()) {
        for (const std::string& name : names) {
            for (const std::string& sibling : siblings->GetAllSiblings(domain.tag_service_key, name)) {
                auto tag_id = sibling == name ? std::nullopt : definitions_.FindTagId(sibling);
                if (tag_id) tag_ids.push_back(*tag_id);
            }
        }
    }
    return Sorted(std::move(tag_ids));
}

std::vector<TagId> FilesByTag::WithSiblings(const Domain& domain, std::vector<TagId> tag_ids,
                                            const std::function<bool(std::string_view)>& test) {
    if (const TagSiblingsManager* siblings = client_.GetTagSiblings()) {
        for (const std::string& tag : siblings->GetSiblingsOf(domain.tag_service_key, test)) {
            if (auto tag_id = definitions_.FindTagId(tag)) tag_ids.push_back(*tag_id);
        }
    }
    return Sorted(std::move(tag_ids));
}

std::vector<TagId> FilesByTag::GetTagIdsOfNamespace(const Domain& domain, std::string_view tag_namespace) {
    std::vector<TagId> tag_ids;
    if (auto namespace_id = definitions_.FindNamespaceId(tag_namespace)) {
        tag_ids = db_.QueryList<TagId>("SELECT tag_id FROM tags WHERE namespace_id = ?;", *namespace_id);
    }
    return WithSiblings(domain, std::move(tag_ids),
                        [&](std::string_view tag) { return SplitTag(tag).first == tag_namespace; });
}

std::vector<TagId> FilesByTag::GetTagIdsOfWildcard(const Domain& domain, std::string_view wildcard) {
    const auto [tag_namespace, subtag] = SplitTag(wildcard);
    const std::string like_namespace = ConvertWildcardToSQLiteLikeParameter(tag_namespace);
    const std::string like_subtag = ConvertWildcardToSQLiteLikeParameter(subtag);
    return WithSiblings(domain, MatchWildcard(tag_namespace, subtag), [&](std::string_view tag) {
        const auto [its_namespace, its_subtag] = SplitTag(tag);
        return (like_namespace.empty() || IsLike(its_namespace, like_namespace)) && IsLike(its_subtag, like_subtag);
    });
}

std::vector<TagId> FilesByTag::MatchWildcard(std::string_view tag_namespace, std::string_view subtag) {
    std::vector<int64_t> namespace_ids;  // empty: any
    if (tag_namespace.find('*') != std::string::npos) {
        namespace_ids = FindNamespaceIdsByWildcard(db_, tag_namespace);
        if (namespace_ids.empty()) return {};
    } else if (!tag_namespace.empty()) {
        auto namespace_id = definitions_.FindNamespaceId(tag_namespace);
        if (!namespace_id) return {};
        namespace_ids = {*namespace_id};
    }
    if (subtag == "*") {
        return namespace_ids.empty()
                   ? db_.QueryList<TagId>("SELECT tag_id FROM tags;")
                   : db_.SelectFromList<TagId>("SELECT tag_id FROM tags WHERE namespace_id IN {};", namespace_ids);
    }
    std::vector<int64_t> subtag_ids;
    if (subtag.find('*') != std::string::npos) {
        subtag_ids = FindSubtagIdsByWildcard(db_, subtag);
    } else if (auto subtag_id = definitions_.FindSubtagId(subtag)) {
        subtag_ids = {*subtag_id};
    }
    std::unordered_set<int64_t> wanted(namespace_ids.begin(), namespace_ids.end());
    std::vector<TagId> tag_ids;
    db_.ForEachFromList<TagId, int64_t>("SELECT tag_id, namespace_id FROM tags WHERE subtag_id IN {};", subtag_ids,
                                        [&](TagId tag_id, int64_t namespace_id) {
                                            if (wanted.empty() || wanted.contains(namespace_id)) {
                                                tag_ids.push_back(tag_id);
                                            }
                                        });
    return tag_ids;
}

std::vector<TagId> FilesByTag::GetTagIdsOfNumbers(const TagNumberTest& test) {
    using Limits = std::numeric_limits<int64_t>;
    const int64_t first = test.range.minimum ? *test.range.minimum + 1 : Limits::min();
    const int64_t last = test.range.maximum ? *test.range.maximum - 1 : Limits::max();
    const std::string sql =
        "SELECT tag_id FROM integer_subtags CROSS JOIN tags USING (subtag_id) WHERE integer_subtag BETWEEN ? AND ?";
    if (test.tag_namespace.empty()) return Sorted(db_.QueryList<TagId>(sql + ";", first, last));
    auto namespace_id = definitions_.FindNamespaceId(test.tag_namespace);
    if (!namespace_id) return {};
    return Sorted(db_.QueryList<TagId>(sql + " AND namespace_id = ?;", first, last, *namespace_id));
}

// ---- files

int64_t FilesByTag::CountFiles(const Domain& domain, const std::vector<TagId>& tag_ids) {
    int64_t count = 0;
    for (const std::string& table : domain.counts) {
        db_.ForEachFromList<int64_t>(
            fmt::format("SELECT current_count + pending_count FROM {} WHERE tag_id IN {{}};", table), tag_ids,
            [&count](int64_t files) { count += files; });
    }
    return count;
}

HashIds FilesByTag::Find(const Domain& domain, const std::vector<TagId>& tag_ids, const HashIds* among) {
    if (tag_ids.empty() || (among && among->empty())) return {};
    bool look_up_each_file = among && among->size() <= MAX_FILES_TO_LOOK_UP;
    if (look_up_each_file && tag_ids.size() <= MAX_TAGS_TO_COUNT) {
        look_up_each_file = CountFiles(domain, tag_ids) > static_cast<int64_t>(among->size()) * LOOKUP_COST;
    }
    std::vector<HashId> found;
    auto add = [&found](HashId hash_id) { found.push_back(hash_id); };
    if (look_up_each_file) {
        TemporaryIntegerTable files(db_, *among, "hash_id");
        std::unordered_set<TagId> wanted(tag_ids.begin(), tag_ids.end());
        for (const std::string& table : domain.mappings) {
            std::string from = fmt::format(" FROM {} CROSS JOIN {} USING (hash_id)", files.name(), table);
            if (tag_ids.size() == 1) {
                for (HashId hash_id :
                     db_.Query<HashId>(fmt::format("SELECT hash_id{} WHERE tag_id = ?;", from), tag_ids[0])) {
                    add(hash_id);
                }
                continue;
            }
            for (auto [hash_id, tag_id] : db_.Query<HashId, TagId>(fmt::format("SELECT hash_id, tag_id{};", from))) {
                if (wanted.contains(tag_id)) add(hash_id);
            }
        }
        return MakeHashIds(std::move(found));
    }
    for (const std::string& table : domain.mappings) {
        db_.ForEachFromList<HashId>(fmt::format("SELECT hash_id FROM {} WHERE tag_id IN {{}};", table), tag_ids, add);
    }
    HashIds all = MakeHashIds(std::move(found));
    return among ? Intersect(*among, all) : all;
}

HashIds FilesByTag::FindTagged(const Domain& domain, const HashIds* among) {
    if (domain.mappings.empty() || (among && among->empty())) return {};
    std::string conditions;
    for (const std::string& table : domain.mappings) {
        conditions += fmt::format("{}{} WHERE hash_id = files.hash_id)", conditions.empty() ? "" : " OR ",
                                  "EXISTS (SELECT 1 FROM " + table);
    }
    auto select = [&](const std::string& table) {
        return MakeHashIds(
            db_.QueryList<HashId>(fmt::format("SELECT hash_id FROM {} AS files WHERE {};", table, conditions)));
    };
    if (among && among->size() <= MAX_FILES_IN_MEMORY_TABLE) {
        return select(TemporaryIntegerTable(db_, *among, "hash_id").name());
    }
    HashIds all = select(domain.files.front());
    return among ? Intersect(*among, all) : all;
}

std::vector<std::pair<HashId, int64_t>> FilesByTag::CountTags(const Domain& domain, const HashIds& hash_ids) {
    if (domain.mappings.empty() || hash_ids.empty()) return {};
    std::optional<TemporaryIntegerTable> files;
    if (hash_ids.size() <= MAX_FILES_IN_MEMORY_TABLE) files.emplace(db_, hash_ids, "hash_id");
    auto select = [&](const char* columns, const std::string& table) {
        return fmt::format("SELECT {} FROM {}", columns,
                           files ? fmt::format("{} CROSS JOIN {} USING (hash_id)", files->name(), table) : table);
    };
    std::unordered_map<HashId, int64_t> counts;
    auto read = [&](const std::string& sql) {
        for (auto [hash_id, count] : db_.Query<HashId, int64_t>(sql + " GROUP BY hash_id;")) counts[hash_id] += count;
    };
    if (domain.counts_each_tag_once) {
        for (const std::string& table : domain.mappings) read(select("hash_id, count(*)", table));
    } else {
        std::string selects;
        for (const std::string& table : domain.mappings) {
            selects += (selects.empty() ? "" : " UNION ") + select("hash_id, tag_id", table);
        }
        read(fmt::format("SELECT hash_id, count(*) FROM ({})", selects));
    }
    std::vector<std::pair<HashId, int64_t>> result;
    for (HashId hash_id : hash_ids) {
        if (auto found = counts.find(hash_id); found != counts.end()) result.push_back(*found);
    }
    return result;
}

}  // namespace tarvel::client
