#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "client/core/jobs/JobKey.h"
#include "client/core/services/ServiceRemote.h"
#include "foundation/base/Exceptions.h"
#include "foundation/network/http/RequestArguments.h"
#include "foundation/network/repository/Account.h"

namespace tarvel::client {

// The answer of a server: named arguments, or plain bytes such as a file. Asking for the other one throws
// ServerException: the server is not what it seems.
class ServiceAnswer {
public:
    explicit ServiceAnswer(ParsedRequestArguments arguments) : content_(std::move(arguments)) {}
    explicit ServiceAnswer(Bytes bytes) : content_(std::move(bytes)) {}

    const ParsedRequestArguments& GetArguments() const;
    const Bytes& GetBytes() const;

private:
    std::variant<ParsedRequestArguments, Bytes> content_;
};

struct ServiceRequestOptions {
    std::filesystem::path upload_path = {};               // the file that "file" uploads
    std::optional<std::filesystem::path> temp_path = {};  // where the answer goes instead of into memory
    JobKeyPtr popup = {};  // see ServiceRequest. With one, a cancelled request delays none
};

// A service of a repository server, which knows this user by an account. The service keeps a copy of the account and
// refreshes it now and then.
class ServiceRestricted : public ServiceRemote {
public:
    ServiceRestricted(ServiceKey service_key, ServiceType service_type, std::string name,
                      const SerialisableDictionary& dictionary);

    repository::AccountPtr GetAccount() const;
    bool HasPermission(ContentType content_type, PermissionAction action) const;

    using ServiceRemote::CheckFunctional;
    void CheckFunctional(Tests tests) const override;
    std::string GetStatusString() const override;  // leaves the account out

    // Says what to do, if nothing works since the account has expired. Empty for any other account.
    std::string DescribeExpiredAccount() const;

    bool CanSyncAccount(bool including_external_communication = true) const;
    std::string GetNextAccountSyncStatus() const;

    // Asks the server and waits for its answer; "command" is the path after the base URL. Each kind of failure delays
    // later requests or resets the account as it calls for, and reaches the caller. The end of the client does neither.
    // Throws ConnectionException when the client has no network engine.
    ServiceAnswer Request(QueryType method, std::string_view command, const SerialisableDictionary& arguments = {},
                          const ServiceRequestOptions& options = {});

    // Delays later requests after one was cancelled, unless that was because the service is paused or waits already.
    void DelayAfterCancel(const CancelledException& error);

    // Asks the server what the account may do now, and what it has used. When that fails, the known account stays.
    void FetchAccount(const ServiceRequestOptions& options = {});
    // Fetches the account when it is due, and tells the user if it has expired. With force it does so whatever the
    // service's state, and throws what failed.
    void SyncAccount(bool force = false);

    // For a server that this client cannot work with: the account is unknown, and is not asked for again for 11 days.
    void DealWithFundamentalNetworkError();

protected:
    void ResetAccount() REQUIRES(lock_);  // unknown, without its key, and due for a sync

    SerialisableDictionary CollectSettings() const override REQUIRES(lock_);
    bool HasChanges() const override REQUIRES(lock_);
    void ForgetChanges() override REQUIRES(lock_);
    int64_t GetErrorWaitPeriod() const override REQUIRES(lock_);

private:
    // Resets the account to an unknown account with the same key.
    void ForgetAccount(int64_t next_account_sync);
    void SetNextAccountSync(int64_t next_account_sync);
    ServiceAnswer DoRequest(ServiceNetwork& network, QueryType method, std::string_view command,
                            SerialisableDictionary arguments, const ServiceRequestOptions& options);

    repository::AccountPtr account_ GUARDED_BY(lock_);
    int64_t next_account_sync_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
