#include "client/downloader/domains/NetworkSessionManager.h"

#include "client/core/URLs.h"
#include "client/downloader/domains/URLTools.h"
#include "foundation/base/Clock.h"

namespace tarvel::client {

namespace {

// All hosts of a site share a session, and all ports of a host.
NetworkContext Fold(const NetworkContext& context) {
    if (context.context_type != NETWORK_CONTEXT_DOMAIN || !context.HasData()) return context;
    const std::string text = context.GetText();
    std::string_view domain = RemovePort(text);
    if (domain.starts_with('.')) domain.remove_prefix(1);  // a cookie's domain
    return NetworkContext::STATICGenerateForDomain(ConvertDomainIntoSecondLevelDomain(domain));
}

}  // namespace

NetworkSessionPtr NetworkSessionManager::GetSession(const NetworkContext& context) {
    NetworkContext folded = Fold(context);
    Lock lock(lock_);
    Entry& entry = sessions_[folded];
    if (TimeHasPassed(entry.session_cookie_deadline)) entry.session->cookies.ClearSessionCookies();
    entry.session_cookie_deadline = GetNow() + SESSION_TIMEOUT;
    entry.session->cookies.ClearExpiredCookies();
    SetDirty();
    return entry.session;
}

NetworkSessionPtr NetworkSessionManager::GetSessionForDomain(std::string domain) {
    return GetSession(NetworkContext::STATICGenerateForDomain(std::move(domain)));
}

void NetworkSessionManager::ClearSession(const NetworkContext& context) {
    NetworkContext folded = Fold(context);
    Lock lock(lock_);
    if (sessions_.erase(folded)) SetDirty();
}

NetworkContexts NetworkSessionManager::GetNetworkContexts() const {
    Lock lock(lock_);
    NetworkContexts contexts;
    for (const auto& [context, entry] : sessions_) contexts.push_back(context);
    return contexts;
}

bool NetworkSessionManager::CheckOrPinCertificate(const ServiceKey& service_key, const Bytes& fingerprint) {
    Lock lock(lock_);
    auto [pinned, is_new] = pinned_certificates_.emplace(service_key, fingerprint);
    if (is_new) SetDirty();
    return pinned->second == fingerprint;
}

std::optional<Bytes> NetworkSessionManager::GetPinnedCertificate(const ServiceKey& service_key) const {
    Lock lock(lock_);
    auto pinned = pinned_certificates_.find(service_key);
    return pinned == pinned_certificates_.end() ? std::nullopt : std::optional(pinned->second);
}

void NetworkSessionManager::ClearPinnedCertificate(const ServiceKey& service_key) {
    Lock lock(lock_);
    if (pinned_certificates_.erase(service_key)) SetDirty();
}

// The bytes of a session are a JSON object with "cookies", a "certificate", or both.
JsonValue NetworkSessionManager::GetSerialisableInfo() const {
    std::map<NetworkContext, JsonMap> records;
    {
        Lock lock(lock_);
        for (const auto& [context, entry] : sessions_) {
            // Loading would drop session cookies, so they need not reach the disk.
            std::vector<Cookie> cookies = entry.session->cookies.GetCookies();
            std::erase_if(cookies, [](const Cookie& cookie) { return !cookie.expires; });
            records[context]["cookies"] = ToJson(cookies);
        }
        for (const auto& [service_key, fingerprint] : pinned_certificates_) {
            records[NetworkContext(NETWORK_CONTEXT_TARVEL, service_key)]["certificate"] = ToJson(fingerprint);
        }
    }
    JsonList info;
    for (const auto& [context, record] : records) info.push_back(ToJsonList(context, Bytes(DumpJson(record))));
    return info;
}

void NetworkSessionManager::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Lock lock(lock_);
    sessions_.clear();
    pinned_certificates_.clear();
    for (const JsonValue& pair : AsList(info)) {
        try {
            auto [context, bytes] = FromJson<std::pair<NetworkContext, Bytes>>(pair);
            JsonValue record = ParseJson(bytes.view());
            if (auto* certificate = AsMap(record).if_contains("certificate")) {
                pinned_certificates_[context.GetKey()] = FromJson<Bytes>(*certificate);
            }
            if (auto* stored = AsMap(record).if_contains("cookies")) {
                auto cookies = FromJson<std::vector<Cookie>>(*stored);
                CookieJar& jar = sessions_[Fold(context)].session->cookies;
                for (Cookie& cookie : cookies) jar.SetCookie(std::move(cookie));
                jar.ClearSessionCookies();
            }
        } catch (const SerialisationException&) {
            // An unreadable session only costs a login.
        }
    }
}

}  // namespace tarvel::client
