#include "client/gui/widgets/predicates/PredicateRules.h"

#include <fmt/format.h>

#include "foundation/base/Collections.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Regex.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_QUOTED_LINE_LENGTH = 140;

size_t GetNumHexDigits(std::string_view hash_type) {
    if (hash_type == "md5") return 32;
    if (hash_type == "sha1") return 40;
    return hash_type == "sha512" ? 128 : 64;
}

std::string EscapeForRegex(std::string_view text) {
    constexpr std::string_view special = "()[]{}?*+-|^$\\.&~# \t\n\r\v\f";
    std::string escaped;
    for (char character : text) {
        if (special.find(character) != std::string_view::npos) escaped += '\\';
        escaped += character;
    }
    return escaped;
}

KnownURLsTest MakeRegexTest(bool has, std::string pattern, std::string_view what, std::string_view text) {
    if (text.empty()) throw VetoException("Please enter what the url must match.");
    return {has, "regex", std::move(pattern), fmt::format("{} {}: {}", has ? "has" : "does not have", what, text)};
}

}  // namespace

std::vector<Bytes> ParseHashes(std::string_view text, std::string_view hash_type) {
    const size_t num_digits = GetNumHexDigits(hash_type);
    std::vector<Bytes> hashes;
    for (const std::string& line : DeserialiseNewlinedTexts(text)) {
        const std::string digits = HexFilter(line);
        if (digits.size() != num_digits) {
            throw VetoException(
                fmt::format("\"{}\" is not a valid {} hash: it has {} hexadecimal digits instead of {}.",
                            CutToCodePoints(line, MAX_QUOTED_LINE_LENGTH), hash_type, digits.size(), num_digits));
        }
        hashes.push_back(Bytes::FromHex(digits));
    }
    if (hashes.empty()) throw VetoException("Please enter at least one hash.");
    return DedupeList(std::move(hashes));
}

KnownURLsTest MakeExactURLTest(bool has, std::string_view url) {
    url = Trim(url);
    return MakeRegexTest(has, fmt::format("^{}$", EscapeForRegex(url)), "this url", url);
}

KnownURLsTest MakeDomainTest(bool has, std::string_view domain) {
    domain = Trim(domain);
    return MakeRegexTest(has, fmt::format(R"(^https?\:\/\/(www[^\.]*\.)?{}\/.*)", EscapeForRegex(domain)),
                         "a url with domain", domain);
}

KnownURLsTest MakeURLRegexTest(bool has, const std::string& pattern) {
    try {
        Regex{pattern};
    } catch (const RegexException& error) {
        throw VetoException(error.what());
    }
    return MakeRegexTest(has, pattern, "a url matching regex", pattern);
}

}  // namespace tarvel::client
