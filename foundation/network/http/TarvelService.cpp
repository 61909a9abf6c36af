#include "foundation/network/http/TarvelService.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HtmlText.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/TarvelLogger.h"

namespace tarvel {

namespace {

constexpr std::string_view METHODS[] = {"GET", "HEAD", "POST", "OPTIONS"};

class TarvelResourceWelcome : public TarvelResource {
public:
    using TarvelResource::TarvelResource;
    ResponseContext ThreadDoGETJob(TarvelRequest&) override {
        return ResponseContext(200, TEXT_HTML, GenerateWelcomePage(*service_));
    }
};

class TarvelResourceRobotsTXT : public TarvelResource {
public:
    using TarvelResource::TarvelResource;
    ResponseContext ThreadDoGETJob(TarvelRequest&) override {
        return ResponseContext(200, TEXT_PLAIN, "User-agent: *\nDisallow: /");
    }
};

class StaticFile : public HttpResource {
public:
    StaticFile(std::filesystem::path file, std::string content_type)
        : file_(std::move(file)), content_type_(std::move(content_type)) {}

    HttpAnswer Render(TarvelRequest&) override {
        HttpAnswer answer;
        answer.file = FileDescriptor(open(file_.c_str(), O_RDONLY | O_CLOEXEC));
        struct stat status = {};
        if (!answer.file || fstat(answer.file.get(), &status) != 0) answer.status = 404;
        answer.file_size = static_cast<uint64_t>(status.st_size);
        answer.headers = {{"Content-Type", content_type_}, {"Content-Length", std::to_string(answer.file_size)}};
        return answer;
    }

private:
    const std::filesystem::path file_;
    const std::string content_type_;
};

}  // namespace

// What is answered where there is no resource.
class TarvelService::Refusal : public HttpResource {
public:
    Refusal(TarvelService& site, int status, std::string text) : site_(site), status_(status), text_(std::move(text)) {}

    std::optional<HttpAnswer> Check(TarvelRequest& request) override { return Render(request); }
    HttpAnswer Render(TarvelRequest&) override { return site_.AnswerError(status_, text_); }

private:
    TarvelService& site_;
    const int status_;
    const std::string text_;
};

// One request on its way through a resource.
class TarvelService::Exchange : public HttpExchange {
public:
    Exchange(TarvelService& site, HttpRequest request, std::shared_ptr<HttpResource> resource)
        : request_(std::move(request)), site_(site), resource_(std::move(resource)) {}

    std::optional<HttpAnswer> Check() override {
        auto answer = resource_->Check(request_);
        if (answer) Complete(*answer);
        return answer;
    }

    uint64_t GetMaxBodySize() const override { return request_.max_body_size; }
    bool KeepsBody() const override { return request_.keeps_body; }
    std::filesystem::path GetBodyFolder() const override { return request_.body_folder; }

    HttpAnswer Answer(HttpBody body) override {
        request_.body = std::move(body);
        HttpAnswer answer;
        try {
            answer = resource_->Render(request_);
        } catch (...) {  // only when an answer cannot be made of an error either
            std::string trace = DescribeError().trace;
            DebugPrint(trace);
            answer = site_.AnswerError(500, trace);
        }
        Complete(answer);
        return answer;
    }

private:
    void Complete(HttpAnswer& answer) {
        // A browser must not give a script the copy that it has kept for a page, which lacks the CORS headers.
        if (site_.service_->SupportsCORS()) answer.headers.emplace_back("Vary", "Origin");
        if (!site_.logs_requests_ || TarvelLogger::IsLong()) return;
        constexpr size_t MAX_LOGGED_PATH = 200;  // none of ours is longer, and strangers must not fill the log
        constexpr size_t MAX_LOGGED_METHOD = 16;
        std::string text =
            fmt::format("{} {} {} {} in ", request_.local_port, request_.method.substr(0, MAX_LOGGED_METHOD),
                        request_.path.substr(0, MAX_LOGGED_PATH), answer.status);
        answer.when_finished = [start = start_, text = std::move(text)] {
            Print(text + TimeDeltaToPrettyTimeDelta(GetNowPrecise() - start));
        };
    }

    const double start_ = GetNowPrecise();
    TarvelRequest request_;
    TarvelService& site_;  // lives as long as its connections
    const std::shared_ptr<HttpResource> resource_;
};

TarvelService::TarvelService(std::shared_ptr<ServedService> service)
    : service_(std::move(service)),
      server_header_(GetServerHeader(*service_)),
      logs_requests_(service_->LogsRequests()) {
    AddResource<TarvelResourceWelcome>("", REMOTE_DOMAIN);
    AddResource<TarvelResourceRobotsTXT>("robots.txt", REMOTE_DOMAIN);
    AddStaticFile("favicon.ico", GetInstallation().static_dir / "tarvel.ico", "image/x-icon");
}

void TarvelService::AddPath(const std::string& path, std::shared_ptr<HttpResource> resource) {
    resources_["/" + path] = std::move(resource);
}

void TarvelService::AddStaticFile(const std::string& path, std::filesystem::path file, std::string content_type) {
    AddPath(path, std::make_shared<StaticFile>(std::move(file), std::move(content_type)));
}

std::unique_ptr<HttpExchange> TarvelService::Begin(HttpRequest request) {
    std::shared_ptr<HttpResource> resource;
    if (auto found = resources_.find(PercentDecode(request.path)); found == resources_.end()) {
        resource = std::make_shared<Refusal>(*this, 404, "There is nothing at this path.");
    } else if (!Contains(METHODS, request.method)) {
        resource =
            std::make_shared<Refusal>(*this, 405, "Only GET, HEAD, POST and OPTIONS requests are answered here.");
    } else {
        resource = found->second;
    }
    return std::make_unique<Exchange>(*this, std::move(request), std::move(resource));
}

HttpAnswer TarvelService::AnswerError(int status, std::string text) {
    HttpAnswer answer;
    answer.status = status;
    answer.headers = {{"Server", server_header_},
                      {"Content-Type", "text/html"},
                      {"Content-Length", std::to_string(text.size())},
                      {"Content-Security-Policy", "default-src 'none'; sandbox"}};
    if (status == 405) answer.headers.emplace_back("Allow", "GET, HEAD, POST, OPTIONS");
    answer.body = std::move(text);
    return answer;
}

std::string GenerateWelcomePage(const ServedService& service) {
    std::string name = EscapeHtml(service.GetName());
    bool is_api = service.GetServiceType() == CLIENT_API_SERVICE;
    const std::string lines[] = {
        fmt::format("This is <b>{}</b>,", name),
        fmt::format("a {}.", service_string_lookup[service.GetServiceType()]),
        fmt::format("Software version {}", SOFTWARE_VERSION),
        is_api ? fmt::format("API version {}", CLIENT_API_VERSION) : fmt::format("Network version {}", NETWORK_VERSION),
        service.AllowsNonLocalConnections() ? "It responds to requests from any host."
                                            : "It only responds to requests from localhost.",
    };
    // A picture on a wall.
    constexpr const char* picture[] = {
        "            .            ",    "          /   \\          ",  "  .-----'-------'-----.  ",
        "  |          (   )    |  ",    "  |    /\\     `-'     |  ",  "  |   /  \\      /\\    |  ",
        "  |  /    \\/\\  /  \\   |  ", "  | /     /  \\/    \\  |  ", "  '-------------------'  ",
    };
    constexpr size_t first_line = 3;
    std::string page = fmt::format("<html><head><meta charset=\"utf-8\"><title>{}</title></head><body><pre>\n", name);
    for (size_t at = 0; at < std::size(picture); ++at) {
        page += fmt::format("<span style=\"color: #3a6ea5\">{}</span>", picture[at]);
        if (at >= first_line && at - first_line < std::size(lines)) page += "   " + lines[at - first_line];
        page += "\n";
    }
    return page + "</pre></body></html>";
}

}  // namespace tarvel
