#pragma once

#include "client/http/TarvelClientService.h"
#include "client/http/api/APIPermissions.h"

namespace tarvel::client {

// A path of the client API. Arguments come in the query or, with POST, as a JSON object; any other body is a file.
class TarvelResourceClientAPI : public TarvelClientResource {
public:
    using TarvelClientResource::TarvelClientResource;

protected:
    void CallbackParseGETArgs(TarvelRequest& request) override;
    void CallbackParsePOSTArgs(TarvelRequest& request) override;

    static ResponseContext AnswerJson(const JsonValue& answer);

    // "hash" and "hashes" together. Throws BadRequestException for what is no hash of a file.
    static std::set<Hash> GetHashes(const TarvelRequest& request);

    ServiceKey FindTagService(const std::string& name) const;  // throws BadRequestException
    PagesAccess& GetPages() const;                             // throws in a client without windows
};

// A path that needs an access key or a session key, in a header or else among the arguments.
class TarvelResourceClientAPIRestricted : public TarvelResourceClientAPI {
public:
    using TarvelResourceClientAPI::TarvelResourceClientAPI;

protected:
    void CallbackEstablishAccountFromHeader(TarvelRequest& request) override;
    void CallbackParsePOSTArgs(TarvelRequest& request) override;
    void CallbackEstablishAccountFromArgs(TarvelRequest& request) override;
    void CallbackCheckAccountRestrictions(TarvelRequest& request) override { CheckAPIPermissions(request); }

    // Throws when the key does not permit the request.
    virtual void CheckAPIPermissions(TarvelRequest& request) = 0;

private:
    using GetKey = std::function<std::optional<Bytes>(const char* name)>;
    void EstablishAPIPermissions(TarvelRequest& request, const GetKey& get_key);
};

// A restricted path that needs the given permission.
template <ClientAPIPermission PERMISSION>
class TarvelResourceClientAPIPermitted : public TarvelResourceClientAPIRestricted {
public:
    using TarvelResourceClientAPIRestricted::TarvelResourceClientAPIRestricted;

protected:
    void CheckAPIPermissions(TarvelRequest& request) override {
        request.client_api_permissions->CheckPermission(PERMISSION);
    }
};

}  // namespace tarvel::client
