#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "client/downloader/parsing/ParsableContent.h"
#include "client/downloader/parsing/ParsedValue.h"

// What parsers return, and the functions with which importers, login steps and lookup scripts read it.

namespace tarvel::client {

struct ParseResult {
    std::shared_ptr<const ParsableContent> content;  // never null
    ParsedValue value;                               // bytes for a hash, else text
};

using ParseResults = std::vector<ParseResult>;      // about one file or post
using AllParseResults = std::vector<ParseResults>;  // about one page

// The clean tags.
std::set<std::string> GetTagsFromParseResults(const ParseResults& results);

// The URLs of the wanted kinds without duplicates, grouped by priority in the order in which the priorities appear.
std::vector<std::string> GetURLsFromParseResults(const ParseResults& results, const std::vector<URLType>& url_types,
                                                 bool only_get_top_priority = false);

// Pairs of hash type ("md5", "sha1", "sha256" or "sha512") and hash.
std::vector<std::pair<std::string, Bytes>> GetHashesFromParseResults(const ParseResults& results);

// The earliest time of that type. A source time is at most 30 seconds ago.
std::optional<int64_t> GetTimestampFromParseResults(const ParseResults& results, int timestamp_type);

// The title with the highest priority.
std::optional<std::string> GetTitleFromAllParseResults(const AllParseResults& all_results);

// The name and value of the first temporary variable.
std::optional<std::pair<std::string, std::string>> GetVariableFromParseResults(const ParseResults& results);

// One line for the test panels: "tag: creator:someone".
std::string ConvertParseResultToPrettyString(const ParseResult& result);

}  // namespace tarvel::client
