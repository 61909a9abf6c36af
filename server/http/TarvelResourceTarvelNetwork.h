#pragma once

#include <memory>
#include <string_view>

#include "foundation/network/http/TarvelResource.h"
#include "foundation/network/repository/RepositoryProtocol.h"
#include "server/http/Sites.h"

namespace tarvel::server {

// A path that speaks the repository protocol: arguments come as a query or as a JSON body. The bytes of a body are
// charged as those of the answer are.
class TarvelResourceTarvelNetwork : public TarvelResource {
public:
    TarvelResourceTarvelNetwork(std::shared_ptr<ServedService> service, TarvelDomain domain, const SiteContext& context)
        : TarvelResource(std::move(service), domain), context_(context) {}

protected:
    static constexpr uint64_t MAX_JSON_SIZE = 64 << 20;

    void CallbackParseGETArgs(TarvelRequest& request) override;
    void CallbackParsePOSTArgs(TarvelRequest& request) override;

    const ServiceKey& GetServiceKey() const { return service_->GetServiceKey(); }

    // The service as it is now: an administrator may have replaced it since this connection was made. Throws
    // NotFoundException when it is gone.
    template <class Service>
    std::shared_ptr<Service> GetLiveService() const {
        auto service = std::dynamic_pointer_cast<Service>(context_.services.Find(GetServiceKey()));
        if (!service) throw NotFoundException("This service does not exist any more!");
        return service;
    }

    // Returns a response that holds one named argument.
    template <class T>
    static ResponseContext AnswerWith(std::string_view name, const T& value) {
        SerialisableDictionary arguments;
        arguments.Set(name, value);
        return ResponseContext(200, APPLICATION_JSON, repository::DumpTarvelArgsToNetworkBytes(arguments));
    }

    const SiteContext& context_;
};

}  // namespace tarvel::server
