#include <fmt/format.h>

#include "client/http/api/APIManager.h"
#include "client/http/api/APIPermissionsRequest.h"
#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "foundation/base/Exceptions.h"

// Paths about the API itself and its keys.

namespace tarvel::client {

namespace {

class TarvelResourceClientAPIVersion : public TarvelResourceClientAPI {
public:
    using TarvelResourceClientAPI::TarvelResourceClientAPI;
    ResponseContext ThreadDoGETJob(TarvelRequest&) override { return AnswerJson({{"version", CLIENT_API_VERSION}}); }
};

class TarvelResourceClientAPIPermissionsRequest : public TarvelResourceClientAPI {
public:
    using TarvelResourceClientAPI::TarvelResourceClientAPI;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        if (!context_.permissions_request.IsWindowOpen()) {
            throw InsufficientCredentialsException(
                "The permission registration dialog is not open. Please open it under \"review services\" in the "
                "tarvel client.");
        }
        const auto& arguments = request.parsed_request_args;
        APIPermissions::BasicPermissions permissions;
        for (const JsonValue& item : arguments.GetValue<std::vector<JsonValue>>("basic_permissions")) {
            permissions.insert(ReadPermission(item));
        }
        auto requested = std::make_shared<APIPermissions>(arguments.GetValue<std::string>("name"), GenerateKey(),
                                                          std::move(permissions));
        context_.permissions_request.Put(requested);
        return AnswerJson({{"access_key", requested->GetAccessKey().ToHex()}});
    }

private:
    // A number, or its text.
    static ClientAPIPermission ReadPermission(const JsonValue& item) {
        const std::string number = item.is_string() ? FromJson<std::string>(item) : DumpJson(item);
        for (const auto& [permission, label] : basic_permission_to_str_lookup) {
            if (std::to_string(permission) == number) return permission;
        }
        throw BadRequestException(fmt::format("There is no basic permission {}!", number));
    }
};

// For every key.
class TarvelResourceClientAPIRestrictedAccount : public TarvelResourceClientAPIRestricted {
public:
    using TarvelResourceClientAPIRestricted::TarvelResourceClientAPIRestricted;

protected:
    void CheckAPIPermissions(TarvelRequest&) override {}
};

class TarvelResourceClientAPIRestrictedAccountSessionKey : public TarvelResourceClientAPIRestrictedAccount {
public:
    using TarvelResourceClientAPIRestrictedAccount::TarvelResourceClientAPIRestrictedAccount;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        Bytes session_key = context_.api_manager.GenerateSessionKey(request.client_api_permissions->GetAccessKey());
        return AnswerJson({{"session_key", session_key.ToHex()}});
    }
};

class TarvelResourceClientAPIRestrictedAccountVerify : public TarvelResourceClientAPIRestrictedAccount {
public:
    using TarvelResourceClientAPIRestrictedAccount::TarvelResourceClientAPIRestrictedAccount;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        const APIPermissions& permissions = *request.client_api_permissions;
        return AnswerJson({{"basic_permissions", ToJson(permissions.GetBasicPermissions())},
                           {"human_description", permissions.ToHumanString()}});
    }
};

}  // namespace

void TarvelServiceClientAPI::AddAccountPaths() {
    AddClientResource<TarvelResourceClientAPIVersion>("api_version");
    AddClientResource<TarvelResourceClientAPIPermissionsRequest>("request_new_permissions");
    AddClientResource<TarvelResourceClientAPIRestrictedAccountSessionKey>("session_key");
    AddClientResource<TarvelResourceClientAPIRestrictedAccountVerify>("verify_access_key");
}

}  // namespace tarvel::client
