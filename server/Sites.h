#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/network/HttpServer.h"
#include "server/DatabaseActions.h"
#include "server/FileStore.h"
#include "server/LiveServices.h"
#include "server/TarvelSessionManagerServer.h"

namespace tarvel::server {

// What the paths of the server's sites work with. Outlives them.
struct SiteContext {
    TarvelDB& db;
    TarvelSessionManagerServer& session_manager;
    LiveServices& services;
    FileStore files;

    // Replaces the services by those that an administrator sends back, and gives the access keys of the new ones.
    std::function<std::map<ServiceKey, Bytes>(const AccountPtr&, const std::vector<ServerServicePtr>&)> set_services;
    // Ends the server, soon after the answer has left.
    std::function<void()> shut_down;
};

// The site of a service, by its type.
std::shared_ptr<HttpHandler> MakeSite(const ServerServicePtr& service, const SiteContext& context);

}  // namespace tarvel::server
