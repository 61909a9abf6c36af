#pragma once

#include <algorithm>

#include "client/media/search/FileSystemPredicates.h"

namespace tarvel::client {

// A system predicate that compares a number of each file with a NumberTest or a UnitTest.
struct NumberPredicate {
    PredicateType type;
    const char* name;
    RangeTest<int64_t> FileSystemPredicates::* range;
    const char* column;         // of "files_info", or a calculation; null: FileSearch counts
    bool null_is_zero = false;  // in the column; otherwise NULL matches nothing
};
inline constexpr NumberPredicate NUMBER_PREDICATES[] = {
    {PREDICATE_TYPE_SYSTEM_SIZE, "filesize", &FileSystemPredicates::size, "size"},
    {PREDICATE_TYPE_SYSTEM_WIDTH, "width", &FileSystemPredicates::width, "width"},
    {PREDICATE_TYPE_SYSTEM_HEIGHT, "height", &FileSystemPredicates::height, "height"},
    {PREDICATE_TYPE_SYSTEM_NUM_PIXELS, "num_pixels", &FileSystemPredicates::num_pixels, "width * height"},
    {PREDICATE_TYPE_SYSTEM_DURATION, "duration", &FileSystemPredicates::duration, "duration", true},
    {PREDICATE_TYPE_SYSTEM_NUM_WORDS, "number of words", &FileSystemPredicates::num_words, "num_words", true},
    {PREDICATE_TYPE_SYSTEM_NUM_TAGS, "number of tags", &FileSystemPredicates::num_tags, nullptr},
};

// Returns null for a predicate of another kind.
constexpr const NumberPredicate* FindNumberPredicate(PredicateType type) {
    const auto* found = std::ranges::find(NUMBER_PREDICATES, type, &NumberPredicate::type);
    return found == std::end(NUMBER_PREDICATES) ? nullptr : found;
}

}  // namespace tarvel::client
