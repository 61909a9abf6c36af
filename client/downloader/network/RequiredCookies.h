#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/downloader/domains/CookieJar.h"
#include "client/downloader/parsing/StringMatch.h"

namespace tarvel::client {

// The cookies that prove a login or one of its steps: pairs of a match on the name and a match on the value.
using RequiredCookies = std::vector<std::pair<StringMatch, StringMatch>>;

// Throws ValidationException for the first one that is missing or has the wrong value. The text never shows the value.
// `place` is put into it: " on step \"name\"", or nothing.
void CheckRequiredCookies(const RequiredCookies& required, const std::vector<Cookie>& cookies, std::string_view domain,
                          std::string_view place = {});

// The stored form is the tuple of a SerialisableDictionary. Reading also takes the older form, whose keys are names.
JsonValue WriteRequiredCookies(const RequiredCookies& required);
RequiredCookies ReadRequiredCookies(const JsonValue& stored);

}  // namespace tarvel::client
