#include "client/downloader/domains/CustomHeaders.h"

#include <algorithm>
#include <initializer_list>

#include "foundation/base/text/Text.h"

namespace tarvel::client {

CustomHeader CustomHeader::FromJson(const JsonValue& json) {
    CustomHeader header;
    ReadJsonList(json, header.value, header.approval, header.reason);
    return header;
}

bool HeaderNameLess::operator()(std::string_view a, std::string_view b) const {
    auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; };
    return std::ranges::lexicographical_compare(a, b, {}, lower, lower);
}

bool CarriesCredentials(std::string_view header_name) {
    const std::string name = ToLower(Trim(header_name));
    return std::ranges::any_of(std::initializer_list<std::string_view>{"auth", "cookie", "key", "secret", "token"},
                               [&](std::string_view word) { return name.find(word) != std::string::npos; });
}

}  // namespace tarvel::client
