#pragma once

#include <string>
#include <vector>

#include "client/media/search/FileSystemPredicates.h"

namespace tarvel::client {

// Part of a WHERE, with what is bound to its "?"s. All limits of searches are exact as doubles.
struct SqlConditions {
    std::string text;  // "… AND …"; empty: every row
    std::vector<double> values;

    bool IsEmpty() const { return text.empty(); }
    void Add(const std::string& condition, const std::vector<double>& more_values);
};

// What a search asks of the columns of "files_info". Absent numbers of words and durations count as none of them, but
// are not below 0; an absent width, height or size matches nothing.
SqlConditions GetFileInfoConditions(const FileSystemPredicates& predicates);

// Returns the SQL conditions on the timestamp column of "current_files".
SqlConditions GetTimestampConditions(const FileSystemPredicates& predicates);

}  // namespace tarvel::client
