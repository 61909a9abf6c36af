#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/media/search/Predicate.h"

namespace tarvel::client {

// A lower and an upper limit, both exclusive, or one exact value.
template <class T>
struct RangeTest {
    std::optional<T> minimum;
    std::optional<T> exact;
    std::optional<T> maximum;

    bool IsEmpty() const { return !minimum && !exact && !maximum; }
    bool operator==(const RangeTest&) const = default;
};

// Files pass that have a tag of the namespace with a number in the range. An empty namespace matches any.
struct TagNumberTest {
    std::string tag_namespace;
    RangeTest<int64_t> range;

    bool operator==(const TagNumberTest&) const = default;
};

// The system predicates of a search in the form that the database works with: flags, exact values and ranges, with ages
// turned into times and "about" into 15 % either side. All of them hold together: limits of one kind tighten each
// other.
struct FileSystemPredicates {
    FileSystemPredicates() = default;
    explicit FileSystemPredicates(const Predicates& predicates);

    bool everything = false;
    bool inbox = false;
    bool archive = false;
    bool local = false;
    bool not_local = false;

    RangeTest<int64_t> size;
    RangeTest<int64_t> width;
    RangeTest<int64_t> height;
    RangeTest<int64_t> num_pixels;
    RangeTest<int64_t> duration;
    RangeTest<int64_t> num_words;
    RangeTest<int64_t> num_tags;
    RangeTest<std::pair<double, double>> ratio;  // width and height
    RangeTest<int64_t> timestamp;                // of arrival
    std::vector<TagNumberTest> tag_numbers;      // each may be passed by another tag
    std::optional<Mimes> mimes;
    std::optional<bool> has_audio;
    std::optional<HashTest> hash;
    std::vector<KnownURLsTest> known_url_rules;

    std::optional<int64_t> limit;  // the smallest one given
    std::optional<SimilarToTest> similar_to;
    std::vector<FileServiceTest> file_services;
    std::vector<RatingTest> ratings;
    std::vector<RelationshipCountTest> relationship_counts;
    std::optional<bool> king_filter;
    std::vector<ViewingStatsTest> viewing_stats;
    Predicates further;  // of kinds that have one value above, which another predicate has taken

    // Returns the search's own limit or, without one, the user's forced limit.
    std::optional<int64_t> GetLimit(std::optional<int64_t> forced_search_limit) const {
        return limit ? limit : forced_search_limit;
    }
};

}  // namespace tarvel::client
