#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

struct Cookie {
    std::string name = {};
    std::string value = {};
    std::string domain = {};  // ".example.com" includes subdomains, "example.com" is that host only
    std::string path = "/";
    std::optional<int64_t> expires = {};  // nullopt for a session cookie
    bool secure = false;

    bool operator==(const Cookie&) const = default;
    JsonValue ToJson() const;
    static Cookie FromJson(const JsonValue& value);
};

// Whether the cookie belongs to the domain. A port in `domain` is ignored.
bool CookieDomainMatches(const Cookie& cookie, std::string_view domain);

// Whether two hosts have the same owner, by the public suffix list: "a.example.co.uk" and "example.co.uk" do.
bool IsSameSite(const std::string& host, const std::string& other_host);

// Every cookie of a cookies.txt file, session cookies and expired ones included. Throws ParseException.
std::vector<Cookie> ParseCookiesTxt(std::string_view text);

// What a request is sent to, as far as cookies care.
struct CookieOrigin {
    std::string host;  // lower-case ASCII, without port
    std::string path;
    bool secure = false;
};

// The cookies of one session, in the order in which they were first set (RFC 6265). Thread-safe.
class CookieJar {
public:
    // Limits on what sites can store. Beyond a count, the oldest cookie goes.
    static constexpr size_t MAX_COOKIE_SIZE = 8192;
    static constexpr size_t MAX_COOKIES_PER_DOMAIN = 180;
    static constexpr size_t MAX_COOKIES = 3000;

    std::vector<Cookie> GetCookies() const;
    void SetCookie(Cookie cookie);  // replaces the one of the same domain, path and name
    void Clear(std::string_view domain, std::string_view path, std::string_view name);
    void ClearSessionCookies();
    void ClearExpiredCookies();

    // Takes in a Set-Cookie header. A cookie that is malformed, or that the origin may not set, is ignored.
    void Receive(std::string_view header, const CookieOrigin& origin);
    // The value of the Cookie header of a request; empty when there is nothing to send.
    std::string GetHeader(const CookieOrigin& origin) const;

private:
    void Put(Cookie cookie) REQUIRES(lock_);

    mutable Mutex lock_;
    std::vector<Cookie> cookies_ GUARDED_BY(lock_);
};

class StringMatch;

// The first cookie of the domain whose name passes the match. Throws DataMissing when there is none.
Cookie GetCookie(const std::vector<Cookie>& cookies, std::string_view domain, const StringMatch& name);

}  // namespace tarvel::client
