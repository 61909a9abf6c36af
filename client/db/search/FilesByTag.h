#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/search/HashIds.h"
#include "client/media/search/FileSystemPredicates.h"

namespace tarvel::client {

// Finds files by their tags, in whichever tables and order answer soonest. Owned by the database and used on its
// thread.
//
// Where an operation takes a set of files to look among, null means all. Unknown tags, subtags and namespaces find
// nothing.
class FilesByTag : FamilyTools {
public:
    explicit FilesByTag(const FamilyTools& tools) : FamilyTools(tools) {}

    // This describes which mappings a search looks at, and the tables that hold them.
    struct Domain {
        ServiceKey tag_service_key;
        bool is_within_files = false;       // the tables hold the files of the file service only
        std::vector<std::string> mappings;  // without empty tables
        std::vector<std::string> counts;    // by tag
        std::vector<std::string> files;     // every file that may have tags
        bool counts_each_tag_once = false;  // no file has the same tag in two of the tables
    };
    Domain GetDomain(const ServiceKey& file_service_key, const ServiceKey& tag_service_key, bool include_current,
                     bool include_pending);

    // Returns the tags that a search term matches: the tag or, for an unnamespaced term, the same subtag in every
    // namespace, and the siblings of these. A sibling matches exactly, even if it has no namespace.
    std::vector<TagId> GetTagIds(const Domain& domain, std::string_view tag);
    // Both include the siblings of the tags.
    std::vector<TagId> GetTagIdsOfNamespace(const Domain& domain, std::string_view tag_namespace);
    std::vector<TagId> GetTagIdsOfWildcard(const Domain& domain, std::string_view wildcard);
    std::vector<TagId> GetTagIdsOfNumbers(const TagNumberTest& test);

    // Returns an upper bound: a file with several of the tags is counted once for each.
    int64_t CountFiles(const Domain& domain, const std::vector<TagId>& tag_ids);

    // The files that have at least one of the tags; that have any tag; and how many tags each of them has.
    HashIds Find(const Domain& domain, const std::vector<TagId>& tag_ids, const HashIds* among);
    HashIds FindTagged(const Domain& domain, const HashIds* among);
    std::vector<std::pair<HashId, int64_t>> CountTags(const Domain& domain, const HashIds& hash_ids);

private:
    std::vector<TagId> MatchWildcard(std::string_view tag_namespace, std::string_view subtag);
    // Adds the siblings of all tags that pass the test, which are to be those with the ids.
    std::vector<TagId> WithSiblings(const Domain& domain, std::vector<TagId> tag_ids,
                                    const std::function<bool(std::string_view tag)>& test);
};

}  // namespace tarvel::client
