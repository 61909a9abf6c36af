#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/downloader/domains/NetworkContext.h"
#include "foundation/base/TextLookup.h"

namespace tarvel::client {

enum HeaderApproval : int {
    VALID_DENIED = 0,
    VALID_APPROVED = 1,
    VALID_UNKNOWN = 2,
};
inline constexpr TextLookup<HeaderApproval, 3> valid_str_lookup{{{
    {VALID_DENIED, "denied"},
    {VALID_APPROVED, "approved"},
    {VALID_UNKNOWN, "unknown"},
}}};

// A header that the requests of a network context carry once the user has approved it.
struct CustomHeader {
    std::string value;
    HeaderApproval approval = VALID_UNKNOWN;
    std::string reason;

    bool operator==(const CustomHeader&) const = default;
    JsonValue ToJson() const { return ToJsonList(value, approval, reason); }
    static CustomHeader FromJson(const JsonValue& json);
};
using CustomHeaderDict = std::map<std::string, CustomHeader>;  // by name
using NetworkContextsToCustomHeaderDicts = std::map<NetworkContext, CustomHeaderDict>;

// Orders header names without regard to case.
struct HeaderNameLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};
using HeaderMap = std::map<std::string, std::string, HeaderNameLess>;

// Whether such a header logs its owner in, going by its name: each site has another one for its keys.
bool CarriesCredentials(std::string_view header_name);

}  // namespace tarvel::client
