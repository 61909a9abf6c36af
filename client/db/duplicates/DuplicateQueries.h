#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "client/db/common/FamilyTools.h"
#include "client/db/duplicates/DuplicateGroups.h"
#include "client/db/search/FileSearch.h"
#include "client/media/db_actions/DuplicateActions.h"

namespace tarvel::client {

// Answers the questions of views and of the duplicate filter about files that look alike. Writes nothing. Owned by the
// database and used on its thread.
//
// A group counts within a file service when one of its files is there. Its best file there stands for it.
class DuplicateQueries : FamilyTools {
public:
    DuplicateQueries(const FamilyTools& tools, DuplicateGroups& groups, FileSearch& file_search)
        : FamilyTools(tools), groups_(groups), file_search_(file_search) {}

    void ServeActions(ActionHandlers& actions);

private:
    // These are the files that may represent their group, and the preferred ones. std::nullopt means all files.
    struct Choice {
        ServiceKey file_service_key;
        std::optional<std::set<HashId>> allowed;
        std::optional<std::set<HashId>> preferred;
    };
    std::optional<HashId> GetBestFile(MediaId media_id, const Choice& choice);
    std::vector<HashId> GetFiles(MediaId media_id, const ServiceKey& file_service_key);

    FileDuplicateInfo GetInfo(const ServiceKey& file_service_key, const Hash& hash);
    std::vector<Hash> GetRelatedHashes(const DuplicateHashesQuery& query);
    std::set<HashId> GetRelated(MediaId media_id, DuplicateType type, const Choice& choice);
    std::vector<MediaId> GetUnrelated(MediaId media_id);  // its false positives
    std::vector<MediaId> GetAlternates(MediaId media_id);

    // Gives the condition for potential pairs of which both groups match, in SQL, and what may stand for them. Without
    // a search, groups within the file service match.
    using UsePairs = std::function<void(const std::string& condition, const Choice& choice)>;
    void WithMatchingPairs(const FileSearchContextPtr& context, bool both_files_match, const UsePairs& use);
    std::string MakeMemberTest(const std::string& media_id, const ServiceKey& file_service_key);

    int64_t CountPotentials(const FileSearchContextPtr& context, bool both_files_match);
    std::vector<std::pair<Hash, Hash>> GetPairsForFiltering(const FileSearchContextPtr& context, bool both_files_match);
    std::vector<Hash> GetRandomPotentials(const FileSearchContextPtr& context, bool both_files_match);

    DuplicateGroups& groups_;
    FileSearch& file_search_;
};

}  // namespace tarvel::client
