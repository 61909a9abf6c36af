#pragma once

#include "client/core/services/ServiceLocalServerService.h"
#include "client/http/LocalSites.h"
#include "foundation/base/Exceptions.h"
#include "foundation/files/video/FFMPEGProgram.h"
#include "foundation/network/http/TarvelService.h"

namespace tarvel::client {

// The site of a service that the client runs. Its paths admit other machines only when the service allows that.
class TarvelClientService : public TarvelService {
protected:
    TarvelClientService(const std::shared_ptr<ServiceLocalServerService>& service, const LocalSiteContext& context)
        : TarvelService(service),
          domain_(service->AllowsNonLocalConnections() ? REMOTE_DOMAIN : LOCAL_DOMAIN),
          context_(context) {}

    template <class Resource>
    void AddClientResource(const std::string& path) {
        AddResource<Resource>(path, domain_, context_);
    }

private:
    const TarvelDomain domain_;
    const LocalSiteContext& context_;
};

// A path of a TarvelClientService. It answers only while the service's bandwidth rules allow another request.
class TarvelClientResource : public TarvelResource {
public:
    TarvelClientResource(std::shared_ptr<ServedService> service, TarvelDomain domain, const LocalSiteContext& context)
        : TarvelResource(std::move(service), domain), context_(context) {}

protected:
    void CheckService(TarvelRequest& request) override;

    // A caller is not told where the library lies.
    template <class GetPath>
    static ResponseContext AnswerFile(Mime mime, const GetPath& get_path) {
        try {
            return ResponseContext(200, mime, get_path());
        } catch (const FileMissingException&) {
        } catch (const DirectoryMissingException&) {
        } catch (const FFMPEGFaultException&) {  // there is no thumbnail yet
        }
        throw NotFoundException("Could not find that file!");
    }

    const LocalSiteContext& context_;
};

}  // namespace tarvel::client
