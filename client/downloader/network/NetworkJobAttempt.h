#pragma once

#include "client/downloader/network/HttpClient.h"
#include "client/downloader/network/NetworkJob.h"
#include "foundation/base/Clock.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/runtime/system/FileDescriptor.h"

namespace tarvel::client {

// One try of a NetworkJob: sends the request, follows its redirects, and streams the answer into memory or into the
// temp file. It lives on the worker's stack, so each try begins with nothing read.
//
// Redirects are followed here rather than by the library, so that each hop gets only the cookies and headers that are
// meant for its host.
class NetworkJob::Attempt : private HttpClientListener {
public:
    Attempt(NetworkJob& job, NetworkEngine& engine, bool may_be_compressed)
        : job_(job), engine_(engine), may_be_compressed_(may_be_compressed) {}

    TransferResult Run();

    // ---- after a complete transfer

    void ReportHost() const;  // tells the bandwidth manager how the host is
    bool IsSiteBusy() const;  // and the job should ask again by itself
    void Finish();            // gives the job the answer, or the error that its status stands for

    bool ReachedServer() const { return reached_server_; }  // some hop was answered
    std::string DescribeIncompleteResponse() const;

private:
    HttpClientRequest MakeRequest(const std::string& url, bool post, const SendableURL& first_url);
    NetworkContexts GetContextsFor(const std::string& url, bool trusted) const;
    void ReportUpload(const HttpClientRequest& request);

    void OnHeaders(const HttpClientResponse& response) override;
    void OnData(std::string_view data, int64_t wire_size) override;
    bool ShouldStop() override;

    bool IsSuccess() const { return status_ < 400 && status_ != 304; }
    void BeginAnswer(const HttpClientResponse& response);
    void OpenTempFile();
    void Store(std::string_view data);
    void WaitForBandwidth();

    NetworkJob& job_;
    NetworkEngine& engine_;
    const bool may_be_compressed_;
    std::shared_ptr<NetworkSession> session_;
    const double start_ = GetUptime();
    bool reached_server_ = false;

    // Of the current hop.
    const HttpClientRequest* request_ = nullptr;
    int status_ = 0;
    std::optional<std::string> redirect_;
    int64_t wire_size_ = 0;

    // Of the final answer.
    std::shared_ptr<const FileImportOptions> file_import_options_;
    std::optional<Mime> mime_;
    std::optional<int64_t> declared_size_;
    std::string host_url_;
    std::optional<int64_t> retry_after_;  // seconds, if the site is busy
    int64_t unpacked_size_ = 0;
    std::string buffer_;
    FileDescriptor file_;
};

}  // namespace tarvel::client
