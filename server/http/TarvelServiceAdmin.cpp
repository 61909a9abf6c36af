#include "server/http/TarvelServiceAdmin.h"

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/network/repository/Account.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "server/http/TarvelResourceRestricted.h"

namespace tarvel::server {

namespace {

// Outside the usual steps, as it must answer while the server is busy. Says "2" after a backup that failed, until the
// next one begins.
class TarvelResourceBusyCheck : public HttpResource {
public:
    TarvelResourceBusyCheck(const ServedService& service, const SiteContext& context)
        : server_header_(GetServerHeader(service)), context_(context) {}

    HttpAnswer Render(TarvelRequest&) override {
        HttpAnswer answer;
        answer.body = TG::server_busy ? "1" : context_.has_failed_backup() ? "2" : "0";
        answer.headers = {{"Server", server_header_}, {"Content-Length", std::to_string(answer.body.size())}};
        return answer;
    }

private:
    const std::string server_header_;
    const SiteContext& context_;
};

class TarvelResourceShutdown : public TarvelResourceTarvelNetwork {
public:
    using TarvelResourceTarvelNetwork::TarvelResourceTarvelNetwork;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        // A proxy on this machine makes everybody a local caller.
        for (const char* mark : {"Forwarded", "X-Forwarded-For", "Via"}) {
            if (request.GetHeader(mark)) throw InsufficientCredentialsException("Only local access allowed!");
        }
        context_.shut_down();
        return ResponseContext(200);
    }
};

class TarvelResourceRestrictedBackup : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        request.tarvel_account->CheckPermission(CONTENT_TYPE_SERVICES, PERMISSION_ACTION_OVERRULE);
        bool skip_vacuum = request.parsed_request_args.GetValue<bool>("skip_vacuum", false);
        context_.db.Write(action::backup, skip_vacuum, std::make_shared<HeldFlag::Holder>(TG::server_busy));
        return ResponseContext(200);
    }
};

class TarvelResourceRestrictedServices : public TarvelResourceRestricted {
public:
    using TarvelResourceRestricted::TarvelResourceRestricted;
    ResponseContext ThreadDoGETJob(TarvelRequest& request) override {
        return AnswerWith("services", context_.get_services(request.tarvel_account));
    }
    ResponseContext ThreadDoPOSTJob(TarvelRequest& request) override {
        request.tarvel_account->CheckPermission(CONTENT_TYPE_SERVICES, PERMISSION_ACTION_OVERRULE);
        const auto& arguments = request.parsed_request_args;
        auto edited = arguments.Get<std::vector<ServerServicePtr>>("services");
        auto former = arguments.GetOptional<std::vector<ServerServicePtr>>("former_services");
        return AnswerWith("service_keys_to_access_keys", context_.set_services(request.tarvel_account, edited, former));
    }
};

}  // namespace

TarvelServiceAdmin::TarvelServiceAdmin(const ServerServicePtr& service, const SiteContext& context)
    : TarvelServiceRestricted(service, context) {
    AddPath("busy", std::make_shared<TarvelResourceBusyCheck>(*service, context));
    AddResource<TarvelResourceShutdown>("shutdown", LOCAL_DOMAIN, context);
    AddResource<TarvelResourceRestrictedBackup>("backup", REMOTE_DOMAIN, context);
    AddResource<TarvelResourceRestrictedServices>("services", REMOTE_DOMAIN, context);
}

}  // namespace tarvel::server
