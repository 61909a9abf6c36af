#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/core/jobs/JobKey.h"
#include "client/core/services/ServiceIPFS.h"
#include "client/core/services/URLTree.h"
#include "client/downloader/network/NetworkJob.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

struct ImportContext;

// Talks to the daemon of an IPFS service over its HTTP API, and records in the database what it pins. Cheap to make,
// also for a service that is still being edited. For one worker at a time; a failure is the network job's exception.
class IPFSDaemon {
public:
    IPFSDaemon(const ImportContext& client, const ServicePtr& service);

    // From now on the popup shows each request and can cancel it. Its owner deletes popup_network_job after the last
    // one.
    void ShowRequestsIn(JobKeyPtr popup) { popup_ = std::move(popup); }

    std::string GetDaemonVersion();
    bool GetNoCopyEnabled();
    bool EnableNoCopy(bool value);  // returns whether the daemon took the value

    bool IsPinned(const std::string& multihash);
    std::string PinFile(const Hash& hash, Mime mime);  // returns its multihash
    void UnpinFile(const Hash& hash, const std::string& multihash);
    void DownloadFile(const std::string& multihash, const std::filesystem::path& destination);

    // Reports to a popup, failures too. Returns the directory's multihash, unless it failed or was cancelled.
    std::optional<std::string> PinDirectory(std::vector<Hash> hashes, const std::string& note);
    void UnpinDirectory(const std::string& multihash);

    // Downloads a file, or the files of a directory whose URLs `choose` returns. It reports to a popup; a silent import
    // has none, and throws instead.
    using ChooseURLs = std::function<std::vector<std::string>(const URLTree&)>;
    void ImportFile(const std::string& multihash, bool silent = false, const ChooseURLs& choose = {});

private:
    struct Call {
        std::string command;  // what follows the API's base URL
        bool only_try_once = false;
        std::vector<FormPart> form = {};
        std::optional<std::filesystem::path> destination = {};  // the answer goes there, and Send returns no text
    };
    NetworkJobPtr MakeJob(const std::string& method, const std::string& url, NetworkJobArguments arguments) const;
    std::string Send(const Call& call);
    JsonValue Ask(const Call& call) { return ParseJson(Send(call)); }
    // std::nullopt if the daemon refuses the command: newer ones lack "object/links" and "object/new".
    std::optional<JsonValue> AskObjectCommand(const std::string& command);

    void Unpin(const std::string& multihash);
    std::string GetDaemonPath(const std::filesystem::path& path) const;
    std::optional<std::string> BuildDirectory(const std::vector<Hash>& hashes, JobKey& job_key);
    JsonList GetLinks(const std::string& multihash);  // of a directory to its files, or of a large file to its pieces
    URLTree ConvertMultihashToURLTree(std::string name, std::optional<int64_t> size, const std::string& multihash,
                                      int depth = 0);

    const ImportContext& client_;
    const std::shared_ptr<const ServiceIPFS> service_;
    const std::string api_base_url_;
    JobKeyPtr popup_;
    std::string method_ = "GET";  // POST once the daemon has refused GET, as newer ones do
    bool has_object_commands_ = true;
};

}  // namespace tarvel::client
