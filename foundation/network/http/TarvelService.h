#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "foundation/network/http/HttpServer.h"
#include "foundation/network/http/TarvelResource.h"

namespace tarvel {

// The site of one service: what its paths answer. Each has a welcome page at "/", "favicon.ico" and "robots.txt", open
// to every caller; the constructors of subclasses add the rest. Give it to HttpServer::Listen. Whether it logs its
// requests and whom it admits is settled when it is made.
class TarvelService : public HttpHandler {
public:
    explicit TarvelService(std::shared_ptr<ServedService> service);

    std::unique_ptr<HttpExchange> Begin(HttpRequest request) final;
    HttpAnswer AnswerError(int status, std::string text) final;

protected:
    // Makes the resource of a path, such as "add_files/add_file", from the service, the domain and further arguments.
    template <class Resource, class... Arguments>
    void AddResource(const std::string& path, TarvelDomain domain, Arguments&&... arguments) {
        auto resource = std::make_shared<Resource>(service_, domain, std::forward<Arguments>(arguments)...);
        resource->template FindJobs<Resource>();
        AddPath(path, std::move(resource));
    }

    void AddPath(const std::string& path, std::shared_ptr<HttpResource> resource);

    // Serves a file of the installation, such as "style.css", without access checks or bandwidth accounting.
    void AddStaticFile(const std::string& path, std::filesystem::path file, std::string content_type);

    const std::shared_ptr<ServedService> service_;

private:
    class Exchange;
    class Refusal;

    const std::string server_header_;
    const bool logs_requests_;
    std::map<std::string, std::shared_ptr<HttpResource>, std::less<>> resources_;
};

// The page at "/", as HTML.
std::string GenerateWelcomePage(const ServedService& service);

}  // namespace tarvel
