// A million sibling and a million parent pairs, as a large repository has them: how long it takes to make maps of them,
// beside numbering as many texts in the standard library's table, and how long to look up 10,000 tags.

#include <chrono>
#include <cstdio>
#include <random>
#include <unordered_map>

#include "client/core/ClientConstants.h"
#include "client/core/ParentMaps.h"
#include "client/core/SiblingMaps.h"

namespace {

using namespace tarvel;
using namespace tarvel::client;

constexpr int NUM_PAIRS = 1'000'000;
const ServiceKey REPOSITORY{std::string(32, 'r')};
const ServiceKey LOCAL{"local tags"};

template <class Work>
double Measure(const char* what, const Work& work) {
    auto start = std::chrono::steady_clock::now();
    work();
    double ms = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    std::printf("%-60s %9.2f ms\n", what, ms);
    return ms;
}

ServiceKeysToStatusesToPairs MakePairs(const char* first, const char* second, int num_seconds) {
    std::mt19937 random(1);
    ServiceKeysToStatusesToPairs rows;
    auto& pairs = rows[REPOSITORY][CONTENT_STATUS_CURRENT];
    for (int i = 0; i < NUM_PAIRS; ++i) {
        pairs.emplace(first + std::to_string(random()), second + std::to_string(random() % num_seconds));
    }
    for (int i = 0; i < 100; ++i)
        rows[LOCAL][CONTENT_STATUS_CURRENT].emplace(std::to_string(i), "local " + std::to_string(i));
    return rows;
}

}  // namespace

int main() {
    ServiceKeysToStatusesToPairs sibling_rows = MakePairs("character:another name ", "character:name ", 300'000);
    ServiceKeysToStatusesToPairs parent_rows = MakePairs("character:name ", "series:a series ", 30'000);

    Measure("floor: number the siblings' texts in an unordered_map", [&] {
        std::unordered_map<std::string, int> numbers;
        for (const auto& [bad, good] : sibling_rows[REPOSITORY][CONTENT_STATUS_CURRENT]) {
            numbers.emplace(bad, numbers.size());
            numbers.emplace(good, numbers.size());
        }
    });
    std::shared_ptr<SiblingMaps> siblings;
    std::unique_ptr<ParentMaps> parents;
    Measure("siblings: a million pairs", [&] {
        siblings = std::make_shared<SiblingMaps>(sibling_rows, std::vector{LOCAL}, std::vector{REPOSITORY});
    });
    Measure("parents: a million pairs", [&] {
        parents = std::make_unique<ParentMaps>(parent_rows, [&](const ServiceKey& key) {
            return std::shared_ptr<const SiblingGroups>(siblings, &siblings->Get(key));
        });
    });

    std::mt19937 random(2);
    std::vector<TagText> tags;
    std::unordered_map<std::string_view, std::string_view> floor;
    for (const auto& [bad, good] : sibling_rows[REPOSITORY][CONTENT_STATUS_CURRENT]) {
        floor.emplace(bad, good);
        if (random() % 100 == 0) tags.emplace_back(bad);
    }
    std::ranges::shuffle(tags, random);
    tags.resize(5000);
    for (int i = 0; i < 5000; ++i) tags.emplace_back("a tag without siblings " + std::to_string(i));
    TagSet set(tags);
    for (int round = 0; round < 3; ++round) {
        size_t found = 0;
        Measure("floor: find 10,000 tags in an unordered_map", [&] {
            for (const TagText& tag : set) found += floor.contains(tag);
        });
        Measure("collapse 10,000 tags", [&] {
            TagSet result = siblings->Get(COMBINED_TAG_SERVICE_KEY).Collapse(set);
            found += result.size();
        });
        if (found == 0) return 1;
    }
    Measure("drop the maps", [&] {
        siblings.reset();
        parents.reset();
    });
}
