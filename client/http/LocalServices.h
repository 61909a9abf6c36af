#pragma once

#include <memory>
#include <vector>

#include "client/http/LocalSites.h"
#include "foundation/base/Mutex.h"
#include "foundation/network/http/HttpServer.h"

namespace tarvel::client {

// The open ports of the client's own services. Owned by the controller, after the workers. Any thread may call it but
// those of the HTTP server.
class LocalServices {
public:
    LocalServices(Workers& workers, const LocalSiteContext& context) : context_(context), http_server_(workers) {}

    // Closes all ports, and opens those of the local booru and the client API as their settings now say. Requests that
    // run get their answers. The user is told of a service that cannot be started; the other still is.
    void RestartClientServerServices();

    void Close();  // for good

private:
    using ServicePtr = std::shared_ptr<ServiceLocalServerService>;
    void SetRunningLocalServices(const std::vector<ServicePtr>& services) REQUIRES(lock_);
    void Start(const ServicePtr& service) REQUIRES(lock_);

    const LocalSiteContext context_;
    HttpServer http_server_;

    Mutex lock_;
    bool closed_ GUARDED_BY(lock_) = false;
    std::vector<std::unique_ptr<HttpListener>> listeners_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
