#include "client/core/services/ServiceRestricted.h"

#include <algorithm>
#include <array>
#include <string_view>

#include <fmt/format.h>

#include "client/core/Topics.h"
#include "client/core/jobs/DaemonHold.h"
#include "client/core/services/ServiceNetwork.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/repository/RepositoryProtocol.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

using repository::Account;
using repository::AccountPtr;

const ParsedRequestArguments& ServiceAnswer::GetArguments() const {
    if (auto arguments = std::get_if<ParsedRequestArguments>(&content_)) return *arguments;
    throw ServerException("The server sent data where it should have sent information!");
}

const Bytes& ServiceAnswer::GetBytes() const {
    if (auto bytes = std::get_if<Bytes>(&content_)) return *bytes;
    throw ServerException("The server sent information where it should have sent data!");
}

ServiceRestricted::ServiceRestricted(ServiceKey service_key, ServiceType service_type, std::string name,
                                     const SerialisableDictionary& dictionary)
    : ServiceRemote(std::move(service_key), service_type, std::move(name), dictionary),
      account_(dictionary.Get<AccountPtr>("account")),
      next_account_sync_(dictionary.Get<int64_t>("next_account_sync")) {}

AccountPtr ServiceRestricted::GetAccount() const {
    Lock lock(lock_);
    return account_;
}

bool ServiceRestricted::HasPermission(ContentType content_type, PermissionAction action) const {
    return GetAccount()->HasPermission(content_type, action);
}

void ServiceRestricted::CheckFunctional(Tests tests) const {
    if (tests.account) GetAccount()->CheckFunctional();
    if (tests.external_communication && !GetCredentials().HasAccessKey()) {
        throw MissingCredentialsException("this service has no access key set");
    }
    ServiceRemote::CheckFunctional(tests);
}

std::string ServiceRestricted::GetStatusString() const {
    return ServiceRemote::GetStatusString({.account = false});
}

std::string ServiceRestricted::DescribeExpiredAccount() const {
    const AccountPtr account = GetAccount();
    const auto expires = std::get<3>(account->ToTuple());
    if (!TimeHasPassed(expires) || account->IsFunctional()) return {};
    return fmt::format("Your account on {} has expired. Please ask the administrator for a new key.", GetName());
}

bool ServiceRestricted::CanSyncAccount(bool including_external_communication) const {
    return IsFunctional({.external_communication = including_external_communication, .account = false});
}

std::string ServiceRestricted::GetNextAccountSyncStatus() const {
    Lock lock(lock_);
    return "next account sync " +
           (IsAhead(next_account_sync_) ? TimestampToPrettyTimeDelta(next_account_sync_) : "imminently");
}

ServiceAnswer ServiceRestricted::Request(QueryType method, std::string_view command,
                                         const SerialisableDictionary& arguments,
                                         const ServiceRequestOptions& options) {
    ServiceNetwork* network = GetNetwork();
    if (!network)
        throw ConnectionException(fmt::format("The client has no network engine, so it cannot reach {}!", GetName()));

    try {
        return DoRequest(*network, method, command, arguments, options);
    } catch (const ShutdownException&) {
        throw;
    } catch (const ServerBusyException&) {
        DelayFutureRequests("server was busy", SHORT_DELAY);
        throw;
    } catch (const SessionException&) {
        network->DropSession(GetServiceKey());
        throw;
    } catch (const MissingCredentialsException&) {
        ForgetAccount(GetNow());
        network->DropSession(GetServiceKey());
        throw;
    } catch (const InsufficientCredentialsException&) {
        // An administrator who asks for an account that does not exist gets this answer, too, and so does whoever
        // uploads a file that the repository has no room for.
        if (command == "account_info" || (method == POST && command == "file")) throw;
        ForgetAccount(GetNow());
        network->DropSession(GetServiceKey());
        throw;
    } catch (const NetworkVersionException&) {
        DealWithFundamentalNetworkError();
        throw;
    } catch (const NotFoundException&) {
        // It is an ordinary answer that no address was logged, that another moderator has taken the last petition, or
        // that a file was deleted since the last update.
        constexpr std::array<std::string_view, 4> ORDINARY = {"ip", "petition", "file", "thumbnail"};
        if (method == GET && !Contains(ORDINARY, command))
            DelayFutureRequests("got an unexpected 404", UPDATE_DURATION);
        throw;
    } catch (const BadRequestException&) {
        // Only users send anything, and they correct at once what is refused: a change of the services, or a file.
        if (method == GET) DelayAfterError();
        throw;
    } catch (const BandwidthException&) {
        DelayFutureRequests("service has exceeded bandwidth", 5 * UPDATE_DURATION);
        throw;
    } catch (const CancelledException& error) {
        if (!options.popup) DelayAfterCancel(error);
        throw;
    } catch (...) {
        DelayAfterError();
        throw;
    }
}

ServiceAnswer ServiceRestricted::DoRequest(ServiceNetwork& network, QueryType method, std::string_view command,
                                           SerialisableDictionary arguments, const ServiceRequestOptions& options) {
    ServiceRequest request;
    request.service_key = GetServiceKey();
    request.method = method;
    request.url = GetBaseURL().append(command);
    request.temp_path = options.temp_path;
    request.popup = options.popup;
    request.urgent = command != "update" && command != "metadata" && command != "file" && command != "thumbnail";
    request.login = command.empty() || command == "access_key" || command == "access_key_verification";
    request.repeatable = method == POST && (command == "update" || command == "file");

    if (method == GET) {
        std::string query = repository::DumpToGETQuery(arguments);
        if (!query.empty()) request.url += "?" + query;
    } else if (command == "file") {
        request.body_path = options.upload_path;
        request.headers.emplace_back("Content-Type", "application/octet-stream");
    } else {
        request.body = repository::DumpTarvelArgsToNetworkBytes(arguments);
        request.headers.emplace_back("Content-Type", "application/json");
    }
    if (command == "access_key_verification") {
        auto access_key = GetCredentials().GetAccessKey();
        if (!access_key) throw MissingCredentialsException("this service has no access key set");
        request.headers.emplace_back("Tarvel-Key", access_key->ToHex());
    }

    ServiceResponse response = network.Request(request);
    if (response.content_type != "application/json") return ServiceAnswer(std::move(response.body));

    return ServiceAnswer(repository::ParseNetworkBytesToParsedTarvelArgs(response.body));
}

void ServiceRestricted::DelayAfterCancel(const CancelledException& error) {
    // The login of a request that began before a pause or a delay is refused by the client itself.
    if (IsFunctional({.bandwidth = false, .account = false})) DelayFutureRequests(error.what());
}

void ServiceRestricted::FetchAccount(const ServiceRequestOptions& options) {
    auto account = Request(GET, "account", {}, options).GetArguments().Get<AccountPtr>("account");
    Lock lock(lock_);
    account_ = std::move(account);
    MarkDirty();
}

void ServiceRestricted::SyncAccount(bool force) {
    if (!force && (!GetNetwork() || DaemonHold::IsHeld(DaemonHold::REPOSITORY_SYNC))) return;

    if (force) {
        Lock lock(lock_);
        ClearDelay();
        account_ = Account::GenerateUnknownAccount();
    } else if (!CanSyncAccount()) {
        return;  // it stays due, for when the user ends the pause or the delay is over
    } else {
        Lock lock(lock_);
        if (IsAhead(next_account_sync_)) return;
    }

    std::exception_ptr failure;
    try {
        FetchAccount();
        if (auto surroundings = GetSurroundings()) surroundings->publisher.pub(topic::notify_new_permissions);
        if (force) {
            Lock lock(lock_);
            ClearDelay();
        }
    } catch (const ShutdownException&) {
    } catch (...) {
        failure = std::current_exception();
    }

    // A failure that delays all requests, such as a busy server, leaves the sync due for when that is over.
    const bool is_delayed = failure && !CanSyncAccount();
    int64_t next_account_sync = is_delayed ? 0 : GetNow() + 5 * UPDATE_DURATION;
    // The user is told in time, unless the account was prolonged.
    const auto expires = std::get<3>(GetAccount()->ToTuple());
    if (expires && !TimeHasPassed(expires)) next_account_sync = std::min(next_account_sync, *expires);
    SetNextAccountSync(next_account_sync);
    PublishImportantDirt();
    if (!failure) {
        if (const std::string text = DescribeExpiredAccount(); !force && !text.empty()) ShowText(text);
        return;
    }

    auto [kind, text, trace] = DescribeError(failure);
    bool expected = false;
    try {
        std::rethrow_exception(failure);
    } catch (const CancelledException&) {
        expected = true;
    } catch (const NetworkException&) {
        expected = true;
    } catch (...) {
    }
    Print(fmt::format("Failed to refresh account for {}:", GetName()));
    Print(expected ? text : trace);
    if (force) std::rethrow_exception(failure);
}

void ServiceRestricted::DealWithFundamentalNetworkError() {
    ForgetAccount(GetNow() + 10 * UPDATE_DURATION);
}

void ServiceRestricted::ResetAccount() {
    account_ = Account::GenerateUnknownAccount();
    next_account_sync_ = 0;
}

void ServiceRestricted::ForgetAccount(int64_t next_account_sync) {
    {
        Lock lock(lock_);
        account_ = Account::GenerateUnknownAccount(account_->GetAccountKey());
    }
    SetNextAccountSync(next_account_sync);
    PublishImportantDirt();
}

void ServiceRestricted::SetNextAccountSync(int64_t next_account_sync) {
    {
        Lock lock(lock_);
        next_account_sync_ = next_account_sync;
        MarkDirty();
    }
    PublishUpdated();
}

SerialisableDictionary ServiceRestricted::CollectSettings() const {
    SerialisableDictionary dictionary = ServiceRemote::CollectSettings();
    dictionary.Set("account", account_);
    dictionary.Set("next_account_sync", next_account_sync_);
    return dictionary;
}

bool ServiceRestricted::HasChanges() const {
    return ServiceRemote::HasChanges() || account_->IsDirty();
}

void ServiceRestricted::ForgetChanges() {
    ServiceRemote::ForgetChanges();
    account_->SetClean();
}

int64_t ServiceRestricted::GetErrorWaitPeriod() const {
    bool administrator = account_->HasPermission(CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_OVERRULE);
    return administrator ? 900 : UPDATE_DURATION;
}

}  // namespace tarvel::client
