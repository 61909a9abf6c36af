#include "client/downloader/domains/URLTools.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t NPOS = std::string_view::npos;

// Removes the separator at `position` and all that follows from `text`, and returns what followed.
std::string_view CutOff(std::string_view& text, size_t position) {
    if (position == NPOS) return {};
    std::string_view rest = text.substr(position + 1);
    text = text.substr(0, position);
    return rest;
}

bool HasControlCharacter(std::string_view text) {
    for (size_t i = 0; i < text.size(); ++i) {
        auto byte = static_cast<unsigned char>(text[i]);
        if (byte < 0x20 || byte == 0x7f) return true;
        if (byte == 0xc2 && i + 1 < text.size() && static_cast<unsigned char>(text[i + 1]) < 0xa0) return true;
    }
    return false;
}

std::string DecodeIfHarmless(std::string_view text) {
    if (text.find('%') == NPOS) return std::string(text);
    std::string decoded = PercentDecode(text);
    bool harmless = decoded.find_first_of("&=/?#+%") == NPOS && !HasControlCharacter(decoded) && IsValidUTF8(decoded) &&
                    PercentEncode(decoded) == text;
    return harmless ? decoded : std::string(text);
}

std::string ReplaceScheme(std::string_view url, std::string_view scheme) {
    if (!url.starts_with("http://") && !url.starts_with("https://")) {
        throw URLClassException("Given a url that did not have a scheme!");
    }
    return fmt::format("{}{}", scheme, url.substr(url.find(':')));
}

}  // namespace

std::vector<std::string_view> SplitAt(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (size_t end = text.find(separator); end != NPOS; end = text.find(separator)) {
        pieces.push_back(text.substr(0, end));
        text.remove_prefix(end + 1);
    }
    pieces.push_back(text);
    return pieces;
}

URLParts URLParts::Split(std::string_view url) {
    URLParts parts;
    if (const size_t length = GetSchemeLength(url); length > 0) {
        parts.scheme = ToLower(url.substr(0, length - 1));
        url.remove_prefix(length);
    }
    parts.fragment = CutOff(url, url.find('#'));
    parts.query = CutOff(url, url.find('?'));
    if (url.starts_with("//")) {
        std::string_view authority = url.substr(2, url.find('/', 2) - 2);
        url.remove_prefix(2 + authority.size());
        if (size_t at = authority.rfind('@'); at != NPOS) {
            parts.user_info = authority.substr(0, at);
            authority.remove_prefix(at + 1);
        }
        parts.netloc = authority;
    }
    size_t last_slash = url.rfind('/');
    parts.params = CutOff(url, url.find(';', last_slash == NPOS ? 0 : last_slash));
    parts.path = url;
    return parts;
}

std::string URLParts::Join() const {
    std::string url;
    if (!scheme.empty()) url.append(scheme).append(":");
    if (!netloc.empty()) {
        url.append("//");
        if (!user_info.empty()) url.append(user_info).append("@");
        url.append(netloc);
        if (!path.empty() && !path.starts_with('/')) url.append("/");
    }
    url.append(path);
    if (!params.empty()) url.append(";").append(params);
    if (!query.empty()) url.append("?").append(query);
    if (!fragment.empty()) url.append("#").append(fragment);
    return url;
}

std::string ConvertURLIntoSecondLevelDomain(std::string_view url) {
    return ConvertDomainIntoSecondLevelDomain(ConvertURLIntoDomain(url));
}

std::string RemoveUserInfo(std::string_view url) {
    URLParts parts = URLParts::Split(url);
    if (parts.user_info.empty()) return std::string(url);
    parts.user_info.clear();
    return parts.Join();
}

std::string GetLoggableURL(std::string_view url_or_path) {
    if (!HasText(url_or_path, "://")) return std::string(url_or_path);
    return RemoveUserInfo(url_or_path.substr(0, url_or_path.find_first_of("?#")));
}

bool IsWebURL(std::string_view text) {
    const std::string scheme = ToLower(text.substr(0, 8));
    return scheme.starts_with("http://") || scheme == "https://";
}

std::string GetEnteredDomain(std::string_view text) {
    text = Trim(text);
    if (IsWebURL(text)) text.remove_prefix(text.find("//") + 2);
    return ToLower(text.substr(0, text.find_first_of("/?#")));
}

std::vector<std::string> SplitPastedURLs(const std::vector<std::string>& lines) {
    std::vector<std::string> texts;
    for (std::string_view rest : lines) {
        for (size_t i = 1; i < rest.size() && IsWebURL(rest); ++i) {
            if ((rest[i - 1] != ' ' && rest[i - 1] != '\t') || !IsWebURL(rest.substr(i))) continue;
            texts.emplace_back(Trim(rest.substr(0, i)));
            rest.remove_prefix(std::exchange(i, 0));
        }
        texts.emplace_back(rest);
    }
    return texts;
}

std::string_view RemovePort(std::string_view domain) {
    size_t colon = domain.rfind(':');
    return colon == NPOS || domain.ends_with(']') ? domain : domain.substr(0, colon);
}

bool DomainEqualsAnotherForgivingWWW(std::string_view test_domain, std::string_view domain) {
    if (test_domain == domain) return true;
    size_t dot = test_domain.find('.');
    return test_domain.starts_with("www") && dot != NPOS && test_domain.substr(dot + 1) == domain;
}

std::string ConvertHTTPToHTTPS(std::string_view url) {
    return ReplaceScheme(url, "https");
}

std::string ConvertHTTPSToHTTP(std::string_view url) {
    return ReplaceScheme(url, "http");
}

QueryDict ConvertQueryTextToDict(std::string_view query_text) {
    QueryDict query;
    if (query_text.empty()) return query;
    for (std::string_view pair : SplitAt(query_text, '&')) {
        size_t equals = pair.find('=');
        if (equals == NPOS) continue;
        query[DecodeIfHarmless(pair.substr(0, equals))] = DecodeIfHarmless(pair.substr(equals + 1));
    }
    return query;
}

std::string ConvertQueryDictToText(const QueryDict& query) {
    std::string text;
    for (const auto& [key, value] : query) text.append(text.empty() ? "" : "&").append(key).append("=").append(value);
    return text;
}

std::string AlphabetiseQueryText(std::string_view query_text) {
    return ConvertQueryDictToText(ConvertQueryTextToDict(query_text));
}

std::string NormaliseUnclassifiedURL(std::string_view url) {
    URLParts parts = URLParts::Split(url);
    parts.netloc = ToLower(parts.netloc);
    QueryDict query = ConvertQueryTextToDict(parts.query);
    size_t num_pairs = std::ranges::count_if(SplitAt(parts.query, '&'), [](auto pair) { return !pair.empty(); });
    if (query.size() == num_pairs) parts.query = ConvertQueryDictToText(query);
    return parts.Join();
}

}  // namespace tarvel::client
