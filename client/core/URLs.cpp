#include "client/core/URLs.h"

#include <algorithm>

#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

[[noreturn]] void ThrowNotRecognised(std::string_view url, const char* question) {
    throw URLClassException("URL \"" + std::string(url) + "\" was not recognised--" + question);
}

bool IsScheme(std::string_view text) {
    auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    return !text.empty() && is_letter(text.front()) && std::ranges::all_of(text, [&](char c) {
        return is_letter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
    });
}

}  // namespace

std::string ConvertURLIntoDomain(std::string_view url) {
    size_t colon = url.find(':');
    if (colon == std::string_view::npos || !IsScheme(url.substr(0, colon))) {
        ThrowNotRecognised(url, "did you forget the http:// or https://?");
    }
    std::string_view rest = url.substr(colon + 1);
    if (rest.starts_with("//")) {
        rest = rest.substr(2, rest.find_first_of("/?#", 2) - 2);
        if (!rest.empty()) return std::string(rest);
    }
    ThrowNotRecognised(url, "is it missing a domain?");
}

}  // namespace tarvel::client
