#pragma once

#include <memory>

#include "client/media/store/FileImportJob.h"

namespace tarvel {
class HttpHandler;
class TarvelDB;
}  // namespace tarvel

namespace tarvel::client {

class APIManager;
class APIPermissionsRequest;
class LocalBooruCache;
class NetworkDomainManager;
class NetworkSessionManager;
class PagesAccess;
class ServiceLocalServerService;
class ServicesManager;
class TagRules;

// What the paths of the client's own sites work with. Outlives them.
struct LocalSiteContext {
    TarvelDB& db;
    const ServicesManager& services;
    const TagRules& tag_rules;
    FileImportTools import;
    LocalBooruCache& booru;
    APIManager& api_manager;
    APIPermissionsRequest& permissions_request;
    const NetworkDomainManager& domains;
    NetworkSessionManager& sessions;
    PagesAccess* pages = nullptr;  // null in a client without windows
};

// The site of the local booru or of the client API, by the service's type.
std::shared_ptr<HttpHandler> MakeLocalSite(const std::shared_ptr<ServiceLocalServerService>& service,
                                           const LocalSiteContext& context);

}  // namespace tarvel::client
