#include "client/downloader/domains/CustomHeaders.h"

#include <algorithm>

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

}  // namespace tarvel::client
