#include "client/db/search/FileConditions.h"

#include <fmt/format.h>

#include "client/media/search/NumberPredicates.h"

namespace tarvel::client {

namespace {

using Range = RangeTest<int64_t>;

void AddRange(SqlConditions& conditions, const std::string& column, const Range& range) {
    if (range.minimum) conditions.Add(column + " > ?", {double(*range.minimum)});
    if (range.exact) conditions.Add(column + " = ?", {double(*range.exact)});
    if (range.maximum) conditions.Add(column + " < ?", {double(*range.maximum)});
}

// For columns where absent means 0.
void AddRangeWithZero(SqlConditions& conditions, const std::string& column, const Range& range) {
    if (range.minimum) conditions.Add(column + " > ?", {double(*range.minimum)});
    if (range.exact == 0) {
        conditions.Add(fmt::format("({} IS NULL OR {} = 0)", column, column), {});
    } else if (range.exact) {
        conditions.Add(column + " = ?", {double(*range.exact)});
    }
    if (range.maximum == 0) {
        conditions.Add(column + " < 0", {});
    } else if (range.maximum) {
        conditions.Add(fmt::format("({} < ? OR {} IS NULL)", column, column), {double(*range.maximum)});
    }
}

}  // namespace

void SqlConditions::Add(const std::string& condition, const std::vector<double>& more_values) {
    text += (text.empty() ? "" : " AND ") + condition;
    values.insert(values.end(), more_values.begin(), more_values.end());
}

SqlConditions GetFileInfoConditions(const FileSystemPredicates& predicates) {
    SqlConditions conditions;
    for (const NumberPredicate& number : NUMBER_PREDICATES) {
        if (!number.column) continue;
        const Range& range = predicates.*number.range;
        // Only an exact size is worth an index: a range may hold half of all files, which are quicker read in their
        // order. The "+" keeps SQLite from choosing one.
        const bool use_index = number.type == PREDICATE_TYPE_SYSTEM_SIZE && range.exact;
        const std::string column = (use_index ? "" : "+") + std::string(number.column);
        (number.null_is_zero ? AddRangeWithZero : AddRange)(conditions, column, range);
    }
    if (predicates.mimes) {
        std::string places;
        std::vector<double> values;
        for (Mime mime : *predicates.mimes) {
            places += places.empty() ? "?" : ", ?";
            values.push_back(mime);
        }
        conditions.Add(fmt::format("+mime IN ({})", places), values);
    }
    if (predicates.has_audio) conditions.Add("has_audio = ?", {*predicates.has_audio ? 1.0 : 0.0});
    for (const auto& [op, ratio] :
         {std::pair(" > ", predicates.ratio.minimum), std::pair(" = ", predicates.ratio.exact),
          std::pair(" < ", predicates.ratio.maximum)}) {
        if (ratio) conditions.Add(fmt::format("width * 1.0 / height{}? / ?", op), {ratio->first, ratio->second});
    }
    return conditions;
}

SqlConditions GetTimestampConditions(const FileSystemPredicates& predicates) {
    SqlConditions conditions;
    if (predicates.timestamp.minimum) conditions.Add("+timestamp >= ?", {double(*predicates.timestamp.minimum)});
    if (predicates.timestamp.maximum) conditions.Add("+timestamp <= ?", {double(*predicates.timestamp.maximum)});
    return conditions;
}

}  // namespace tarvel::client
