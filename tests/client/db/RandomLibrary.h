#pragma once

#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "client/core/services/ServicesManager.h"
#include "client/core/tag_rules/TagSiblingsManager.h"
#include "client/media/results/MediaResult.h"
#include "client/media/search/FileSearchContext.h"
#include "foundation/runtime/threads/JobSchedulers.h"
#include "tests/support/client/ClientDatabase.h"

namespace tarvel::client {

// A small library in which everything is random: files, where they are, tags and siblings on two services, ratings,
// URLs, views and duplicates. Searches of it are answered a second time by looking at the record of each file.
class RandomLibrary : public ClientDatabase {
protected:
    RandomLibrary() { client_.siblings = siblings_.get(); }
    ~RandomLibrary() override;

    void Fill(unsigned seed);
    static const std::vector<std::string>& GetNames();  // of tags, also of siblings that no file has

    Predicate MakePredicate(bool in_or = false);
    FileSearchContext MakeSearch();
    std::vector<HashId> FindPlainly(const FileSearchContext& context);

    template <class Items>
    auto Pick(const Items& items) {
        return *std::next(std::begin(items), static_cast<ptrdiff_t>(random_() % std::size(items)));
    }
    bool Chance(unsigned percent) { return random_() % 100 < percent; }
    int64_t Number(int64_t below) { return static_cast<int64_t>(random_() % static_cast<uint64_t>(below)); }

    std::mt19937_64 random_;
    ServiceKey tag_repository_, file_repository_, ipfs_, likes_, stars_;

private:
    void FillFiles(TestDB& db);
    void FillTags(TestDB& db);
    void FillSiblings(TestDB& db);
    void FillDuplicates(TestDB& db);

    struct Plain;

    // Leads from each tag that has a better sibling to that.
    struct Chains {
        void Add(const std::map<std::string, std::string>& pairs);
        std::string GetIdeal(std::string tag) const;
        std::map<std::string, std::string> next;
    };

    JobSchedulers schedulers_{workers_};
    std::shared_ptr<ServicesManager> services_ = std::make_shared<ServicesManager>(publisher_);
    std::shared_ptr<TagSiblingsManager> siblings_ =
        std::make_shared<TagSiblingsManager>(publisher_, schedulers_, *services_);
    std::map<ServiceKey, Chains> chains_;
    std::vector<HashId> hash_ids_;
    std::map<HashId, int64_t> groups_;       // of duplicates
    std::map<int64_t, HashId> kings_;        // by group
    std::map<int64_t, int64_t> alternates_;  // by group
    std::vector<std::pair<int64_t, int64_t>> potential_pairs_, false_positives_;
    std::map<HashId, uint64_t> phashes_;
};

}  // namespace tarvel::client
