#include <fmt/format.h>

#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/http/api/TarvelResourceClientAPI.h"
#include "client/http/api/TarvelServiceClientAPI.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

class TarvelResourceClientAPIRestrictedManageCookies
    : public TarvelResourceClientAPIPermitted<CLIENT_API_PERMISSION_MANAGE_COOKIES> {
public:
    using TarvelResourceClientAPIPermitted::TarvelResourceClientAPIPermitted;
};

class TarvelResourceClientAPIRestrictedManageCookiesGetCookies : public TarvelResourceClientAPIRestrictedManageCookies {
public:
    using TarvelResourceClientAPIRestrictedManageCookies::TarvelResourceClientAPIRestrictedManageCookies;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        auto domain = request.parsed_request_args.Get<std::string>("domain");
        if (!HasText(domain, ".")) {
            throw BadRequestException(fmt::format("The value \"{}\" does not seem to be a domain!", domain));
        }
        JsonList rows;
        for (const Cookie& cookie : context_.sessions.GetSessionForDomain(domain)->cookies.GetCookies()) {
            rows.push_back(ToJsonList(cookie.name, cookie.value, cookie.domain, cookie.path, cookie.expires));
        }
        return AnswerJson(JsonMap{{"cookies", std::move(rows)}});
    }
};

class TarvelResourceClientAPIRestrictedManageCookiesSetCookies : public TarvelResourceClientAPIRestrictedManageCookies {
public:
    using TarvelResourceClientAPIRestrictedManageCookies::TarvelResourceClientAPIRestrictedManageCookies;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        for (const JsonValue& row : request.parsed_request_args.Get<std::vector<JsonValue>>("cookies")) Apply(row);
        return ResponseContext(200);
    }

private:
    void Apply(const JsonValue& row) {
        if (!row.is_array() || AsList(row).size() != 5) {
            throw BadRequestException(fmt::format(
                "The cookie \"{}\" did not come in the format [ name, value, domain, path, expires ]!", DumpJson(row)));
        }
        Cookie cookie;
        std::optional<std::string> value;
        try {
            ReadJsonList(row, cookie.name, value, cookie.domain, cookie.path, cookie.expires);
        } catch (const SerialisationException&) {
            throw BadRequestException(fmt::format(
                "In the row [ name, value, domain, path, expires ], which I received as \"{}\", name, domain, and path "
                "need to be strings, value needs to be null or a string, and expires needs to be null or an integer!",
                DumpJson(row)));
        }

        NetworkSessionPtr session = context_.sessions.GetSessionForDomain(cookie.domain);
        if (value) {
            cookie.value = std::move(*value);
            session->cookies.SetCookie(std::move(cookie));
        } else {
            session->cookies.Clear(cookie.domain, cookie.path, cookie.name);
        }
        context_.sessions.SetDirty();
    }
};

}  // namespace

void TarvelServiceClientAPI::AddManageCookiesPaths() {
    AddClientResource<TarvelResourceClientAPIRestrictedManageCookiesGetCookies>("manage_cookies/get_cookies");
    AddClientResource<TarvelResourceClientAPIRestrictedManageCookiesSetCookies>("manage_cookies/set_cookies");
}

}  // namespace tarvel::client
