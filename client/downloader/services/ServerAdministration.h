#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/core/services/ServiceRestricted.h"
#include "foundation/network/repository/ServerService.h"

namespace tarvel::client {

struct ImportContext;

// What an administrator asks of a server, through one of its services. Cheap to make and to copy. Each operation waits
// for the server, so it is for workers, and throws what ServiceRestricted::Request throws.
class ServerAdministration {
public:
    using AccountTypes = std::vector<repository::AccountTypePtr>;
    using Services = std::vector<server::ServerServicePtr>;

    ServerAdministration(const ImportContext& client, const ServiceKey& service_key);  // does not wait

    const ServiceRestricted& GetService() const { return *service_; }

    // ---- accounts

    AccountTypes GetAccountTypes() const;
    // Replaces the types that GetAccountTypes gave before. Throws VetoException, and changes nothing, when they are no
    // longer those of the server. `replacements` names, for each deleted type, the type that its accounts get; that one
    // may be deleted as well.
    void SetAccountTypes(const AccountTypes& former, const AccountTypes& types,
                         const std::map<Bytes, Bytes>& replacements) const;
    std::vector<Bytes> GetRegistrationKeys(int64_t num, const Bytes& account_type_key,
                                           std::optional<int64_t> expires) const;
    std::string GetAccountInfoText(const Bytes& account_key) const;
    std::string GetUploaderText(const Hash& hash) const;  // the IP address and the time of a file's upload

    // ---- through the administration service only

    Services GetServices() const;
    // Replaces the services that GetServices gave before. Throws VetoException, and changes nothing, when they are no
    // longer those of the server. The client's own services follow: it gets an administrator's access to each new one,
    // and loses deleted ones.
    void SetServices(const Services& former, const Services& services) const;
    void BackUp() const;  // tells the user when the backup starts and ends, and whether it failed

private:
    const ImportContext* client_;
    std::shared_ptr<ServiceRestricted> service_;
};

// Follows each chain of replacements to its end: A to B and B to C become A to C and B to C. Throws for a cycle.
std::map<Bytes, Bytes> CollapseReplacements(std::map<Bytes, Bytes> replacements);

// The first port after the largest one in use that is not in use; 1 follows 65535.
int GetNextFreePort(const ServerAdministration::Services& services);

}  // namespace tarvel::client
