#pragma once

#include <cstdint>
#include <string_view>

#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

// Reads a date by strptime directives and returns its Unix time. Unlike the C library it needs the whole string to
// match, knows %f, and uses English names in every locale. With TIMEZONE_OFFSET the time is read as UTC and `offset`
// seconds are subtracted. A zone that the string itself gives (%z) overrides both. Throws ParseException.
int64_t DecodeDate(std::string_view text, std::string_view phrase, Timezone timezone, int64_t offset);

}  // namespace tarvel::client
