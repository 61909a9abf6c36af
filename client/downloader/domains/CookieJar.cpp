#include "client/downloader/domains/CookieJar.h"

#include <algorithm>
#include <libpsl.h>

#include <curl/curl.h>
#include <fmt/format.h>

#include "client/downloader/domains/URLTools.h"
#include "client/downloader/parsing/DecimalInteger.h"
#include "client/downloader/parsing/StringMatch.h"
#include "foundation/base/Clock.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t NPOS = std::string_view::npos;
constexpr int64_t LATEST_EXPIRY = 253402300799;  // the end of the year 9999

bool IsIPAddress(std::string_view host) {
    return host.starts_with('[') || host.find_first_not_of("0123456789.") == NPOS;
}

bool HasControlCharacter(std::string_view text) {
    return std::ranges::any_of(text, [](unsigned char c) { return (c < 0x20 && c != '\t') || c == 0x7f; });
}

bool HasExpired(const Cookie& cookie, int64_t now) {
    return cookie.expires && *cookie.expires <= now;
}

// `domain` is in the form of Cookie::domain.
bool DomainCovers(std::string_view domain, std::string_view host) {
    return domain.starts_with('.') ? host == domain.substr(1) || host.ends_with(domain) : host == domain;
}

bool PathCovers(std::string_view cookie_path, std::string_view path) {
    if (!path.starts_with(cookie_path)) return false;
    return path.size() == cookie_path.size() || cookie_path.ends_with('/') || path[cookie_path.size()] == '/';
}

std::string GetDefaultPath(std::string_view path) {
    size_t slash = path.rfind('/');
    return slash == NPOS || slash == 0 ? "/" : std::string(path.substr(0, slash));
}

std::pair<std::string_view, std::string_view> SplitAttribute(std::string_view text) {
    size_t equals = text.find('=');
    return {Trim(text.substr(0, equals)), equals == NPOS ? "" : Trim(text.substr(equals + 1))};
}

// The Cookie::domain for a Domain attribute, or nullopt when the host may not set cookies there.
std::optional<std::string> GetAllowedDomain(std::string_view attribute, const std::string& host) {
    if (attribute.starts_with('.')) attribute.remove_prefix(1);
    std::string domain = ToLower(attribute);
    if (domain.empty()) return host;
    if (IsIPAddress(host) || psl_is_public_suffix(psl_builtin(), domain.c_str())) {
        return domain == host ? std::optional(host) : std::nullopt;
    }
    domain.insert(0, ".");
    return DomainCovers(domain, host) ? std::optional(domain) : std::nullopt;
}

std::optional<Cookie> ParseSetCookie(std::string_view header, const CookieOrigin& origin) {
    if (header.size() > CookieJar::MAX_COOKIE_SIZE || HasControlCharacter(header)) return std::nullopt;
    std::vector<std::string_view> attributes = SplitAt(header, ';');
    auto [name, value] = SplitAttribute(attributes.front());
    if (name.empty() || !HasText(attributes.front(), "=")) return std::nullopt;

    Cookie cookie{.name = std::string(name), .value = std::string(value), .path = GetDefaultPath(origin.path)};
    std::string_view domain_attribute;
    std::optional<int64_t> max_age;
    for (size_t i = 1; i < attributes.size(); ++i) {
        auto [written_key, text] = SplitAttribute(attributes[i]);
        std::string key = ToLower(written_key);
        if (key == "domain") {
            domain_attribute = text;
        } else if (key == "path" && text.starts_with('/')) {
            cookie.path = text;
        } else if (key == "secure") {
            cookie.secure = true;
        } else if (key == "max-age") {
            max_age = ReadDecimalInteger(text);
        } else if (key == "expires") {
            time_t time = curl_getdate(std::string(text).c_str(), nullptr);
            if (time != -1) cookie.expires = std::clamp<int64_t>(time, 0, LATEST_EXPIRY);
        }
    }
    if (max_age) cookie.expires = *max_age <= 0 ? 0 : GetNow() + std::min(*max_age, LATEST_EXPIRY - GetNow());

    auto domain = GetAllowedDomain(domain_attribute, origin.host);
    if (!domain) return std::nullopt;
    cookie.domain = std::move(*domain);
    return cookie;
}

}  // namespace

JsonValue Cookie::ToJson() const {
    return ToJsonList(name, value, domain, path, expires, secure);
}

Cookie Cookie::FromJson(const JsonValue& json) {
    Cookie cookie;
    ReadJsonList(json, cookie.name, cookie.value, cookie.domain, cookie.path, cookie.expires, cookie.secure);
    return cookie;
}

bool CookieDomainMatches(const Cookie& cookie, std::string_view domain) {
    return DomainCovers(ToLower(cookie.domain), ToLower(RemovePort(domain)));
}

bool IsSameSite(const std::string& host, const std::string& other_host) {
    if (host == other_host) return true;
    if (IsIPAddress(host) || IsIPAddress(other_host)) return false;
    const char* site = psl_registrable_domain(psl_builtin(), host.c_str());
    const char* other_site = psl_registrable_domain(psl_builtin(), other_host.c_str());
    return site && other_site && std::string_view(site) == other_site;
}

std::vector<Cookie> ParseCookiesTxt(std::string_view text) {
    constexpr std::string_view HTTP_ONLY = "#HttpOnly_";
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);

    std::vector<Cookie> cookies;
    int line_number = 0;
    for (std::string_view line : SplitAt(text, '\n')) {
        ++line_number;
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.starts_with(HTTP_ONLY)) line.remove_prefix(HTTP_ONLY.size());
        if (Trim(line).empty() || Trim(line).starts_with('#')) continue;

        // domain, whether subdomains are included, path, secure, expiry, name, value
        std::vector<std::string_view> fields = SplitAt(line, '\t');
        std::optional<int64_t> expiry;
        if (fields.size() == 7 && !fields[0].empty()) {
            expiry = fields[4].empty() ? 0 : ReadDecimalInteger(fields[4].substr(0, fields[4].find('.')));
        }
        // The line itself may hold a secret.
        if (!expiry) throw ParseException(fmt::format("Line {} is not in the cookies.txt format!", line_number));

        bool needs_dot = fields[1] == "TRUE" && !fields[0].starts_with('.');
        cookies.push_back({.name = std::string(fields[5]),
                           .value = std::string(fields[6]),
                           .domain = fmt::format("{}{}", needs_dot ? "." : "", fields[0]),
                           .path = std::string(fields[2]),
                           .expires = *expiry == 0 ? std::nullopt : expiry,
                           .secure = fields[3] == "TRUE"});
    }
    return cookies;
}

std::vector<Cookie> CookieJar::GetCookies() const {
    Lock lock(lock_);
    return cookies_;
}

void CookieJar::SetCookie(Cookie cookie) {
    Lock lock(lock_);
    Put(std::move(cookie));
}

void CookieJar::Put(Cookie cookie) {
    auto existing = std::ranges::find_if(cookies_, [&](const Cookie& other) {
        return other.name == cookie.name && other.domain == cookie.domain && other.path == cookie.path;
    });
    if (existing == cookies_.end()) {
        cookies_.push_back(std::move(cookie));
    } else {
        *existing = std::move(cookie);
    }
}

void CookieJar::Clear(std::string_view domain, std::string_view path, std::string_view name) {
    Lock lock(lock_);
    std::erase_if(cookies_, [&](const Cookie& c) { return c.name == name && c.domain == domain && c.path == path; });
}

void CookieJar::ClearSessionCookies() {
    Lock lock(lock_);
    std::erase_if(cookies_, [](const Cookie& cookie) { return !cookie.expires; });
}

void CookieJar::ClearExpiredCookies() {
    Lock lock(lock_);
    std::erase_if(cookies_, [now = GetNow()](const Cookie& cookie) { return HasExpired(cookie, now); });
}

void CookieJar::Receive(std::string_view header, const CookieOrigin& origin) {
    std::optional<Cookie> cookie = ParseSetCookie(header, origin);
    if (!cookie) return;
    if (HasExpired(*cookie, GetNow())) return Clear(cookie->domain, cookie->path, cookie->name);

    auto has_same_domain = [domain = cookie->domain](const Cookie& other) { return other.domain == domain; };
    Lock lock(lock_);
    Put(std::move(*cookie));
    if (std::cmp_greater(std::ranges::count_if(cookies_, has_same_domain), MAX_COOKIES_PER_DOMAIN)) {
        cookies_.erase(std::ranges::find_if(cookies_, has_same_domain));
    } else if (cookies_.size() > MAX_COOKIES) {
        cookies_.erase(cookies_.begin());
    }
}

std::string CookieJar::GetHeader(const CookieOrigin& origin) const {
    int64_t now = GetNow();
    Lock lock(lock_);
    std::vector<const Cookie*> chosen;
    for (const Cookie& cookie : cookies_) {
        if (HasExpired(cookie, now) || (cookie.secure && !origin.secure)) continue;
        if (!DomainCovers(ToLower(cookie.domain), origin.host) || !PathCovers(cookie.path, origin.path)) continue;
        // The client API and the editors can set any text, which must not become further header lines.
        if (HasControlCharacter(cookie.name) || HasControlCharacter(cookie.value)) continue;
        chosen.push_back(&cookie);
    }
    StableSort(chosen, [](const Cookie* a, const Cookie* b) { return a->path.size() > b->path.size(); });

    std::string header;
    for (const Cookie* cookie : chosen) {
        header += fmt::format("{}{}={}", header.empty() ? "" : "; ", cookie->name, cookie->value);
    }
    return header;
}

Cookie GetCookie(const std::vector<Cookie>& cookies, std::string_view domain, const StringMatch& name) {
    for (const Cookie& cookie : cookies) {
        if (CookieDomainMatches(cookie, domain) && name.Matches(cookie.name)) return cookie;
    }
    throw DataMissing(fmt::format("Cookie \"{}\" not found for domain {}!", name.ToString(), domain));
}

}  // namespace tarvel::client
