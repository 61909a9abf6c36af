#pragma once

#include <string>
#include <string_view>

#include "foundation/base/serialisation/Json.h"

// ParseJson and DumpJson for the JSON of web sites, whose ids may be integers of any length. An integer beyond 64 bits
// is held as a string of its digits behind a marker that no parsed string can begin with.

namespace tarvel {

// Also skips a byte-order mark, and limits the number of values.
JsonValue ParseWebJson(std::string_view text);
std::string DumpWebJson(const JsonValue& value);

bool IsLongInteger(const JsonValue& value);

}  // namespace tarvel
