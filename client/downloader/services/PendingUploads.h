#pragma once

#include <string>

#include "foundation/base/Bytes.h"

namespace tarvel {
class TarvelDB;
}

// Sends what the user has pended and petitioned to a repository or an IPFS daemon. For workers.

namespace tarvel::client {

class RepositorySync;
class Service;
struct ImportContext;

// Throws what speaks against starting an upload now.
void CheckCanUploadPending(const ImportContext& client, RepositorySync& sync, const ServiceKey& service_key);

// Uploads piece by piece under a popup. A piece stays pending until the service has taken it, so after a failure, which
// is thrown, the next upload goes on where this one ended. Clears TG::currently_uploading_pending when it ends.
void THREADUploadPending(const ImportContext& client, const ServiceKey& service_key);

// What a user should know before they delete a service: that its access key goes, and how much was not uploaded yet.
// Empty for a service without a key.
std::string DescribeLossOfService(TarvelDB& db, const Service& service);

}  // namespace tarvel::client
