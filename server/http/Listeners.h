#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/network/http/HttpServer.h"
#include "foundation/network/repository/ServerService.h"

namespace tarvel::server {

// The open ports of the services. Owned by the controller; any thread may call it but those of the HTTP server.
class Listeners {
public:
    using MakeSite = std::function<std::shared_ptr<HttpHandler>(const ServerServicePtr&)>;

    Listeners(HttpServer& http_server, HttpServer::Certificate certificate, MakeSite make_site)
        : http_server_(http_server), certificate_(std::move(certificate)), make_site_(std::move(make_site)) {}

    // Closes all ports and opens those of these services. Requests that run get their answers. A service that cannot be
    // started is reported, and the others still are.
    void SetRunningListeners(const std::vector<ServerServicePtr>& services);

    // Tries again to open the ports that could not be opened, as another program had them.
    void StartMissing();

    // Closes all ports for good.
    void Close();

private:
    void Start(const ServerServicePtr& service) REQUIRES(lock_);

    HttpServer& http_server_;
    const HttpServer::Certificate certificate_;
    const MakeSite make_site_;

    Mutex lock_;
    bool closed_ GUARDED_BY(lock_) = false;
    std::vector<ServerServicePtr> services_ GUARDED_BY(lock_);  // which should run
    std::map<ServiceKey, std::unique_ptr<HttpListener>> service_keys_to_connected_ports_ GUARDED_BY(lock_);
};

}  // namespace tarvel::server
