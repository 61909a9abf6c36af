#pragma once

#include "server/http/TarvelServiceRepository.h"

namespace tarvel::server {

// The site of a file repository, which also takes and gives files.
class TarvelServiceRepositoryFile : public TarvelServiceRepository {
public:
    TarvelServiceRepositoryFile(const ServerServicePtr& service, const SiteContext& context);
};

}  // namespace tarvel::server
