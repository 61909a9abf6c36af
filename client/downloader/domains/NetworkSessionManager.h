#pragma once

#include <map>
#include <memory>

#include "client/core/stored/StoredManager.h"
#include "client/downloader/domains/CookieJar.h"
#include "client/downloader/domains/NetworkContext.h"

namespace tarvel::client {

inline constexpr bool SOCKS_PROXY_OK = true;

// What the requests of one network context share. Several workers and the GUI thread use it at once.
struct NetworkSession {
    CookieJar cookies;
};
using NetworkSessionPtr = std::shared_ptr<NetworkSession>;

// Keeps one session per network context, and the certificates that repository services have shown. All web domains
// under one second-level domain share a session. Thread-safe. Call SetDirty after changing a session's cookies.
//
// Proxies and certificate checks are not kept here: each request reads them from the options.
class NetworkSessionManager
    : public Serialisable<NetworkSessionManager, SERIALISABLE_TYPE_NETWORK_SESSION_MANAGER, 1, StoredManager> {
public:
    static constexpr int64_t SESSION_TIMEOUT = 3600;  // session cookies are dropped after this long without use

    // Makes the session if there is none, and drops its outdated cookies.
    NetworkSessionPtr GetSession(const NetworkContext& context);
    NetworkSessionPtr GetSessionForDomain(std::string domain);
    void ClearSession(const NetworkContext& context);  // keeps a pinned certificate
    NetworkContexts GetNetworkContexts() const;

    // Pins the SHA-256 of a service's certificate if none is pinned yet. Returns whether it is the pinned one.
    bool CheckOrPinCertificate(const ServiceKey& service_key, const Bytes& fingerprint);
    std::optional<Bytes> GetPinnedCertificate(const ServiceKey& service_key) const;
    void ClearPinnedCertificate(const ServiceKey& service_key);  // the next one that the server shows is pinned

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    struct Entry {
        NetworkSessionPtr session = std::make_shared<NetworkSession>();
        int64_t session_cookie_deadline = 0;
    };

    mutable Mutex lock_;
    std::map<NetworkContext, Entry> sessions_ GUARDED_BY(lock_);
    std::map<ServiceKey, Bytes> pinned_certificates_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
