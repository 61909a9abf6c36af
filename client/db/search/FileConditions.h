#pragma once

#include <string>
#include <vector>

#include "client/media/search/FileSystemPredicates.h"

namespace tarvel::client {

// Conditions of a WHERE clause with the values of their placeholders. A double holds every limit of a search exactly.
struct SqlConditions {
    std::string text;  // "… AND …"; empty: every row
    std::vector<double> values;

    bool IsEmpty() const { return text.empty(); }
    void Add(const std::string& condition, const std::vector<double>& more_values);
};

// Returns the SQL conditions on the columns of "files_info". NULL counts as 0 for the duration and the number of words,
// and matches nothing for the size, width and height.
SqlConditions GetFileInfoConditions(const FileSystemPredicates& predicates);

// Returns the SQL conditions on the timestamp column of "current_files".
SqlConditions GetTimestampConditions(const FileSystemPredicates& predicates);

}  // namespace tarvel::client
