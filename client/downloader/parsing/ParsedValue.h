#pragma once

#include <cstddef>
#include <string>
#include <variant>

#include "foundation/base/Bytes.h"

namespace tarvel::client {

// What a converter or a formula produces: text, or bytes after a decode step.
using ParsedValue = std::variant<std::string, Bytes>;

// Pages and shared definitions both come from outside. Parsing fails rather than producing more bytes than this.
inline constexpr size_t MAX_PARSED_SIZE = size_t{256} << 20;

// Text is returned unchanged; bytes as a printable literal, b'\x00ab'.
std::string MakeParsedTextPretty(const ParsedValue& value);

// The value as a quoted literal with control characters escaped: 'it\n' or b'\x00ab'.
std::string QuoteParsedValue(const ParsedValue& value);

}  // namespace tarvel::client
