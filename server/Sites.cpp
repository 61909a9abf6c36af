#include "server/Sites.h"

#include "foundation/base/Globals.h"
#include "foundation/network/TarvelService.h"

namespace tarvel::server {

namespace {

// Outside the usual steps, as it must answer while the server is busy.
class TarvelResourceBusyCheck : public HttpResource {
public:
    explicit TarvelResourceBusyCheck(const ServedService& service) : server_header_(GetServerHeader(service)) {}

    HttpAnswer Render(TarvelRequest&) override {
        HttpAnswer answer;
        answer.body = TG::server_busy ? "1" : "0";
        answer.headers = {{"Server", server_header_}, {"Content-Length", std::to_string(answer.body.size())}};
        return answer;
    }

private:
    const std::string server_header_;
};

class TarvelResourceShutdown : public TarvelResource {
public:
    TarvelResourceShutdown(std::shared_ptr<ServedService> service, TarvelDomain domain, std::function<void()> shut_down)
        : TarvelResource(std::move(service), domain), shut_down_(std::move(shut_down)) {}

    ResponseContext ThreadDoPOSTJob(TarvelRequest&) override {
        shut_down_();
        return ResponseContext(200);
    }

private:
    const std::function<void()> shut_down_;
};

class TarvelServiceAdmin : public TarvelService {
public:
    TarvelServiceAdmin(const ServerServicePtr& service, const SiteContext& context) : TarvelService(service) {
        AddPath("busy", std::make_shared<TarvelResourceBusyCheck>(*service));
        AddResource<TarvelResourceShutdown>("shutdown", LOCAL_DOMAIN, context.shut_down);
    }
};

}  // namespace

std::shared_ptr<HttpHandler> MakeSite(const ServerServicePtr& service, const SiteContext& context) {
    if (service->GetServiceType() == SERVER_ADMIN) return std::make_shared<TarvelServiceAdmin>(service, context);
    return std::make_shared<TarvelService>(service);
}

}  // namespace tarvel::server
