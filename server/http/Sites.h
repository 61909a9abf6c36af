#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "foundation/base/Bytes.h"
#include "foundation/network/http/HttpServer.h"
#include "server/db/DatabaseActions.h"
#include "server/db/FileStore.h"
#include "server/http/LiveServices.h"
#include "server/http/TarvelSessionManagerServer.h"

namespace tarvel::server {

// What the paths of the server's sites work with. Outlives them.
struct SiteContext {
    TarvelDB& db;
    TarvelSessionManagerServer& session_manager;
    LiveServices& services;
    FileStore files;

    // Gives the services to an administrator.
    std::function<std::vector<ServerServicePtr>(const AccountPtr&)> get_services;
    // Replaces the services by those that an administrator sends back, and gives the access keys of the new ones.
    std::function<std::map<ServiceKey, Bytes>(const AccountPtr&, const std::vector<ServerServicePtr>& edited,
                                              const std::optional<std::vector<ServerServicePtr>>& former)>
        set_services;
    // Ends the server, soon after the answer has left.
    std::function<void()> shut_down;
    std::function<bool()> has_failed_backup;
};

// The site of a service, by its type.
std::shared_ptr<HttpHandler> MakeSite(const ServerServicePtr& service, const SiteContext& context);

}  // namespace tarvel::server
