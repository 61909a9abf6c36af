#include "client/downloader/network/RequiredCookies.h"

#include <fmt/format.h>

namespace tarvel::client {

void CheckRequiredCookies(const RequiredCookies& required, const std::vector<Cookie>& cookies, std::string_view domain,
                          std::string_view place) {
    for (const auto& [name_match, value_match] : required) {
        try {
            value_match.TestSecret(GetCookie(cookies, domain, name_match).value, "its value");
        } catch (const DataMissing&) {
            throw ValidationException(fmt::format("Missing cookie \"{}\"{}!", name_match.ToString(), place));
        } catch (const StringMatchException& error) {
            throw ValidationException(
                fmt::format("Cookie \"{}\" failed{}: {}!", name_match.ToString(), place, error.what()));
        }
    }
}

// A dictionary is stored as four lists of pairs: the second has plain keys and object values, the fourth has objects on
// both sides. SerialisableDictionary itself is not used, because it would merge keys that look the same.

JsonValue WriteRequiredCookies(const RequiredCookies& required) {
    const JsonValue none = JsonList();
    return ToJsonList(SERIALISABLE_TYPE_DICTIONARY, 1, ToJsonList(none, none, none, required));
}

RequiredCookies ReadRequiredCookies(const JsonValue& stored) {
    if (FromJson<int>(At(stored, 0)) != SERIALISABLE_TYPE_DICTIONARY) ThrowWrongJsonKind("a dictionary", stored);
    const JsonValue& lists = At(stored, 2);
    auto required = FromJson<RequiredCookies>(At(lists, 3));
    for (auto& [name, value_match] : FromJson<std::vector<std::pair<std::string, StringMatch>>>(At(lists, 1))) {
        required.emplace_back(StringMatch::Fixed(name), std::move(value_match));
    }
    return required;
}

}  // namespace tarvel::client
