#include "client/core/URLs.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

[[noreturn]] void ThrowNotRecognised(std::string_view url, const char* question) {
    throw URLClassException(fmt::format("URL \"{}\" was not recognised--{}", url, question));
}

}  // namespace

size_t GetSchemeLength(std::string_view url) {
    auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
    const auto end = std::ranges::find_if_not(
        url, [&](char c) { return is_letter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.'; });
    if (end == url.end() || *end != ':' || !is_letter(url.front())) return 0;
    return static_cast<size_t>(end - url.begin()) + 1;
}

std::string ConvertURLIntoDomain(std::string_view url) {
    const size_t scheme_length = GetSchemeLength(url);
    if (scheme_length == 0) ThrowNotRecognised(url, "did you forget the http:// or https://?");
    std::string_view rest = url.substr(scheme_length);
    if (rest.starts_with("//")) {
        rest = rest.substr(2, rest.find_first_of("/?#", 2) - 2);
        if (size_t at = rest.rfind('@'); at != std::string_view::npos) rest.remove_prefix(at + 1);  // "user:pass@"
        if (!rest.empty()) return std::string(rest);
    }
    ThrowNotRecognised(url, "is it missing a domain?");
}

std::vector<std::string> ConvertDomainIntoAllApplicableDomains(std::string_view domain, bool discard_www) {
    if (domain.find('.') == std::string_view::npos || domain.starts_with('[') ||
        domain.find_first_not_of("0123456789.:") == std::string_view::npos) {
        return {std::string(domain)};
    }
    std::vector<std::string> domains;
    for (size_t dot = domain.find('.'); dot != std::string_view::npos; dot = domain.find('.')) {
        bool is_second_level = domain.find('.', dot + 1) == std::string_view::npos;
        if (is_second_level || !discard_www || !domain.starts_with("www")) domains.emplace_back(domain);
        domain.remove_prefix(dot + 1);
    }
    return domains;
}

std::string ConvertDomainIntoSecondLevelDomain(std::string_view domain) {
    std::vector<std::string> domains = ConvertDomainIntoAllApplicableDomains(domain);
    if (domains.empty()) throw URLClassException("That url or domain did not seem to be valid!");
    return domains.back();
}

std::set<std::string> GetSearchURLs(std::set<std::string> urls) {
    auto add_for_each = [&urls](auto make_other) {
        for (const std::string& url : std::set<std::string>(urls)) {
            std::string other = make_other(url);
            if (!other.empty()) urls.insert(std::move(other));
        }
    };
    add_for_each([](const std::string& url) {
        if (url.starts_with("https://")) return "http" + url.substr(5);
        if (url.starts_with("http://")) return "https" + url.substr(4);
        return std::string();
    });
    add_for_each([](const std::string& url) {
        try {
            std::string domain = ConvertURLIntoDomain(url);
            size_t path_start = std::min(url.size(), url.find_first_of("/?#", url.find("//") + 2));
            std::string_view rest = std::string_view(url).substr(path_start, url.find('#') - path_start);
            std::string_view path = rest.substr(0, rest.find('?'));
            std::string_view query = rest.substr(path.size());
            path = path.substr(0, path.find(';', path.rfind('/')));
            std::string start = url.substr(0, path_start - domain.size());
            if (!domain.starts_with("www")) return fmt::format("{}www.{}{}{}", start, domain, path, query);
            std::string parent = domain.substr(domain.find('.') + 1);
            if (parent == domain || parent.find('.') == std::string::npos) return std::string();
            return fmt::format("{}{}{}{}", start, parent, path, query);
        } catch (const URLClassException&) {
            return std::string();
        }
    });
    add_for_each([](const std::string& url) { return url.ends_with('/') ? url.substr(0, url.size() - 1) : url + '/'; });
    return urls;
}

}  // namespace tarvel::client
