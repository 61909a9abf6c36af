#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/gui/widgets/tags/AutocompleteEntry.h"
#include "client/media/db_actions/SearchActions.h"
#include "client/media/results/TagsManager.h"

// How a tag autocomplete finds the matches of its text. These functions wait for the database: call them on a worker.

namespace tarvel {
class TarvelDB;
}

namespace tarvel::client {

class TagSiblingsManager;

// What earlier fetches found. The GUI thread owns it; a fetch gets a copy, which is cheap, and hands back the next one.
struct AutocompleteCache {
    using Files = std::vector<TagsManager::Ptr>;

    std::optional<std::string> search_text = {};  // what `results` answers
    std::shared_ptr<const Predicates> results = {};
    std::shared_ptr<const Files> files = {};  // the files whose tags `results` counts; null for the database
    std::shared_ptr<const Predicates> system_predicates = {};
};

// The cached system predicates whose text begins like the entry; "everything" can be typed even if it is not cached.
Terms FindSystemPredicates(const AutocompleteCache& cache, const AutocompleteEntry& entry);

struct AutocompleteRequest {
    AutocompleteEntry entry;
    ServiceKey file_service_key;
    ServiceKey tag_service_key;
    std::optional<int64_t> exact_match_threshold;
    AutocompleteCache cache;
    JobKeyPtr job_key;

    // These count in ReadFetch only.
    bool include_current = true;
    bool include_pending = true;
    std::shared_ptr<const AutocompleteCache::Files> files = {};  // count the tags of these; null: ask the database
};

struct AutocompleteAnswer {
    Terms matches = {};  // each once, the most frequent first, without the static predicates
    AutocompleteCache cache;
    bool next_search_is_probably_fast = false;
};

// The answer of a cancelled job is incomplete and must be dropped, with its cache.
AutocompleteAnswer ReadFetch(TarvelDB& db, const TagSiblingsManager& siblings, const AutocompleteRequest& request);
AutocompleteAnswer WriteFetch(TarvelDB& db, const TagSiblingsManager& siblings, const AutocompleteRequest& request);

}  // namespace tarvel::client
