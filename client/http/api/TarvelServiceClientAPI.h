#pragma once

#include "client/http/TarvelClientService.h"

namespace tarvel::client {

// The client API: lets other programs add, tag, find and fetch files. help/client_api.html tells them how.
class TarvelServiceClientAPI : public TarvelClientService {
public:
    TarvelServiceClientAPI(const std::shared_ptr<ServiceLocalServerService>& service, const LocalSiteContext& context);

private:
    // Each group of paths has a file of its own.
    void AddAccountPaths();   // ClientAPIAccount.cpp
    void AddAddFilesPaths();  // ClientAPIAddFiles.cpp
    void AddAddTagsPaths();   // …
    void AddAddURLsPaths();
    void AddGetFilesPaths();
    void AddManageCookiesPaths();
    void AddManagePagesPaths();
};

}  // namespace tarvel::client
