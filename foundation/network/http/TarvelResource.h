#pragma once

#include <memory>
#include <optional>
#include <string>
#include <type_traits>

#include "foundation/network/http/HttpServer.h"
#include "foundation/network/http/ResponseContext.h"
#include "foundation/network/http/ServedService.h"
#include "foundation/network/http/TarvelRequest.h"

namespace tarvel {

// Who may call a path.
struct TarvelDomain {
    bool local_only = false;

    // Throws InsufficientCredentialsException "Only local access allowed!".
    void CheckValid(std::string_view client_address) const;
};
inline constexpr TarvelDomain LOCAL_DOMAIN{true};
inline constexpr TarvelDomain REMOTE_DOMAIN{false};

// What one path of a site answers. Workers call it, for many requests at once.
class HttpResource {
public:
    virtual ~HttpResource() = default;

    // See HttpExchange.
    virtual std::optional<HttpAnswer> Check(TarvelRequest&) { return std::nullopt; }
    virtual HttpAnswer Render(TarvelRequest& request) = 0;
};

// A path that takes every request through the same steps, in this order, the first six of which a subclass may extend:
//
//     CallbackCheckServiceRestrictions        may this caller use the service now?
//     CallbackEstablishAccountFromHeader      who is it?
//     CallbackParseGETArgs or ...POSTArgs     what does it want?
//     CallbackEstablishAccountFromArgs        who is it, when the headers did not say?
//     CallbackCheckAccountRestrictions        may it?
//     ThreadDoGETJob or ThreadDoPOSTJob       the work
//
// A large body comes after the first two steps, and only where there is a job for it. They may lower
// TarvelRequest::max_body_size.
//
// HEAD requests are answered as GET, without the body. OPTIONS requests take the first step only. What a step throws
// becomes the answer: the kind decides the status, and the text is the body. Each answer is charged to the service. A
// caller that hangs up ends its request before the next step, but no step that runs.
//
// Give a site its resources with TarvelService::AddResource, which sees which jobs they have: overridden jobs must be
// public.
class TarvelResource : public HttpResource {
public:
    TarvelResource(std::shared_ptr<ServedService> service, TarvelDomain domain);

    std::optional<HttpAnswer> Check(TarvelRequest& request) final;
    HttpAnswer Render(TarvelRequest& request) final;

    // Throw NotFoundException "This service does not support that request!".
    virtual ResponseContext ThreadDoGETJob(TarvelRequest& request);
    virtual ResponseContext ThreadDoPOSTJob(TarvelRequest& request);

    template <class Resource>
    void FindJobs() {
        has_get_job_ = !std::is_same_v<decltype(&Resource::ThreadDoGETJob), decltype(&TarvelResource::ThreadDoGETJob)>;
        has_post_job_ =
            !std::is_same_v<decltype(&Resource::ThreadDoPOSTJob), decltype(&TarvelResource::ThreadDoPOSTJob)>;
    }

protected:
    // The base checks the domain, the service and the caller's version.
    virtual void CallbackCheckServiceRestrictions(TarvelRequest& request);
    virtual void CallbackEstablishAccountFromHeader(TarvelRequest&) {}
    virtual void CallbackParseGETArgs(TarvelRequest&) {}
    virtual void CallbackParsePOSTArgs(TarvelRequest&) {}
    virtual void CallbackEstablishAccountFromArgs(TarvelRequest&) {}
    virtual void CallbackCheckAccountRestrictions(TarvelRequest&) {}

    // Throws ServerBusyException while the server makes updates, backs up and the like.
    virtual void CheckService(TarvelRequest& request);

    // Charge the service, and the controller for the whole program.
    virtual void ReportDataUsed(TarvelRequest& request, int64_t num_bytes);
    virtual void ReportRequestUsed(TarvelRequest& request);

    // Call before parsing a body that may take much memory. Waits until no other such request is at work, in any
    // service of the process. Throws ServerBusyException when many wait already.
    static void WaitForLargeBodyTurn(TarvelRequest& request);

    // The key in the header "Tarvel-Key". Without one: MissingCredentialsException if it is required, else no value.
    static std::optional<Bytes> ParseTarvelNetworkAccessKey(const TarvelRequest& request, bool key_required = true);

    const std::shared_ptr<ServedService> service_;

private:
    struct Disconnected {};

    void TakeFirstSteps(TarvelRequest& request);
    ResponseContext DoOPTIONSJob(TarvelRequest& request);
    HttpAnswer RenderResponseContext(TarvelRequest& request, const ResponseContext& context);
    HttpAnswer RenderError(TarvelRequest& request);  // the one being handled

    const TarvelDomain domain_;
    bool has_get_job_ = false;
    bool has_post_job_ = false;
};

// What a POST carries, by its "Content-Type". Throws BadRequestException "Did not recognise Content-Type header!".
enum class BodyKind { NONE, JSON, FILE };
BodyKind GetBodyKind(const TarvelRequest& request);

// The value of the header "Server" of a service's answers.
std::string GetServerHeader(const ServedService& service);

}  // namespace tarvel
