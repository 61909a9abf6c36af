#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "client/downloader/parsing/StringMatch.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

// The kinds of content that a ContentParser can produce, each with the additional information it needs.

struct TagContent {  // CONTENT_TYPE_MAPPINGS
    std::string tag_namespace;
    bool operator==(const TagContent&) const = default;
};
struct URLContent {                       // CONTENT_TYPE_URLS
    URLType url_type = URL_TYPE_DESIRED;  // or URL_TYPE_SOURCE, URL_TYPE_NEXT
    int64_t priority = 50;
    bool operator==(const URLContent&) const = default;
};
struct HashContent {                // CONTENT_TYPE_HASH
    std::string hash_type = "md5";  // or "sha1", "sha256", "sha512"
    bool operator==(const HashContent&) const = default;
};
struct TimestampContent {  // CONTENT_TYPE_TIMESTAMP
    int timestamp_type = TIMESTAMP_TYPE_SOURCE;
    bool operator==(const TimestampContent&) const = default;
};
struct TitleContent {  // CONTENT_TYPE_TITLE
    int64_t priority = 50;
    bool operator==(const TitleContent&) const = default;
};
struct VetoContent {  // CONTENT_TYPE_VETO
    bool veto_if_matches_found = true;
    StringMatch string_match = {};
    bool operator==(const VetoContent&) const = default;
};
struct VariableContent {  // CONTENT_TYPE_VARIABLE
    std::string variable_name;
    bool operator==(const VariableContent&) const = default;
};

using AdditionalInfo =
    std::variant<TagContent, URLContent, HashContent, TimestampContent, TitleContent, VetoContent, VariableContent>;

// What one content parser produces.
struct ParsableContent {
    std::string name;  // of the parser
    AdditionalInfo additional_info;

    ContentType GetContentType() const;
    bool operator==(const ParsableContent&) const = default;
};

// Holds no duplicates.
using ParsableContents = std::vector<ParsableContent>;
void MergeParsableContent(ParsableContents& contents, const ParsableContents& more);

std::set<std::string> GetNamespacesFromParsableContent(const ParsableContents& contents);

// A summary for the editors: "source time, tags: creator, unnamespaced", or "nothing".
std::string ConvertParsableContentToPrettyString(const ParsableContents& contents, bool include_veto = false);

}  // namespace tarvel::client
