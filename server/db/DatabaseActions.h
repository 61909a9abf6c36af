#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/Bytes.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/model/Mimes.h"

namespace tarvel {
struct UploadedFile;
}
namespace tarvel::repository {
class Account;
class AccountType;
class ClientToServerUpdate;
class Petition;
}  // namespace tarvel::repository

// What the server's database answers and changes. An account among the arguments is the one that asks: when it may not,
// the action throws InsufficientCredentialsException "You do not have permission to do that.".

namespace tarvel::server {

class ServerService;
class ServerServiceRepositoryFile;
using ServerServicePtr = std::shared_ptr<ServerService>;
using AccountPtr = std::shared_ptr<repository::Account>;
using AccountTypePtr = std::shared_ptr<const repository::AccountType>;

struct StoredSession {
    Bytes session_key;
    ServiceKey service_key;
    AccountPtr account;  // one object for all sessions of an account
    int64_t expires;
};

using PetitionCount = std::tuple<ContentType, ContentStatus, int64_t>;

namespace action {

// ---- services

inline constexpr ReadAction<std::vector<ServerServicePtr>(std::vector<ServiceType> types /* none: all */)> services{
    "services"};
inline constexpr ReadAction<std::vector<ServerServicePtr>(AccountPtr)> services_from_account{"services_from_account"};

// Replaces the whole list. Gives the access key of the first administrator of each new service.
inline constexpr WriteAction<std::map<ServiceKey, Bytes>(AccountPtr, std::vector<ServerServicePtr>)> write_services{
    "services"};
inline constexpr WriteAction<void(std::vector<ServerServicePtr>)> dirty_services{"dirty_services"};

// ---- keys: a registration key gives an access key, whose first use makes the account

inline constexpr ReadAction<std::vector<Bytes>(ServiceKey, AccountPtr, int64_t num, Bytes account_type_key,
                                               std::optional<int64_t> expires)>
    registration_keys{"registration_keys"};
inline constexpr ReadAction<Bytes(ServiceKey, Bytes registration_key)> access_key{"access_key"};
inline constexpr ReadAction<bool(ServiceKey, Bytes access_key)> verify_access_key{"verify_access_key"};
inline constexpr ReadAction<Bytes(ServiceKey, Bytes access_key)> account_key_from_access_key{
    "account_key_from_access_key"};

// ---- accounts

inline constexpr ReadAction<AccountPtr(ServiceKey, Bytes account_key)> account{"account"};
inline constexpr ReadAction<std::map<std::string, int64_t>(ServiceKey, AccountPtr, AccountPtr subject)> account_info{
    "account_info"};

// Stores what the accounts have used, their types, bans and expiries. Accounts of services that are gone are skipped.
inline constexpr WriteAction<void(std::map<ServiceKey, std::vector<AccountPtr>>)> dirty_accounts{"dirty_accounts"};

inline constexpr ReadAction<std::vector<AccountTypePtr>(ServiceKey, AccountPtr)> account_types{"account_types"};
inline constexpr WriteAction<void(ServiceKey, AccountPtr, std::vector<AccountTypePtr>,
                                  std::map<Bytes, Bytes> deletee_account_type_keys_to_new_account_type_keys)>
    write_account_types{"account_types"};

// ---- sessions

inline constexpr ReadAction<std::vector<StoredSession>(std::optional<ServiceKey> /* none: all */)> sessions{"sessions"};
inline constexpr WriteAction<void(Bytes session_key, ServiceKey, Bytes account_key, int64_t expires)> session{
    "session"};

// ---- repositories. The timestamp is that of an UploadStamp, which lives until the write has returned.

inline constexpr WriteAction<std::vector<Hash>(ServiceKey, int64_t begin, int64_t end)> create_update{"create_update"};
inline constexpr ReadAction<std::optional<Mime>(ServiceKey, Hash)> service_has_file{"service_has_file"};  // none: no

// The upload's file is one that the file store staged.
inline constexpr WriteAction<void(std::shared_ptr<ServerServiceRepositoryFile>, AccountPtr,
                                  std::shared_ptr<const UploadedFile>, std::optional<std::string> ip,
                                  int64_t timestamp)>
    file{"file"};
inline constexpr WriteAction<void(ServiceKey, AccountPtr, std::shared_ptr<const repository::ClientToServerUpdate>,
                                  int64_t timestamp)>
    update{"update"};
inline constexpr ReadAction<std::vector<PetitionCount>(ServiceKey, AccountPtr)> num_petitions{"num_petitions"};
inline constexpr ReadAction<std::shared_ptr<repository::Petition>(ServiceKey, AccountPtr, ContentType, ContentStatus)>
    petition{"petition"};
inline constexpr ReadAction<std::pair<std::string, int64_t>(ServiceKey, AccountPtr, Hash)> ip{"ip"};

// ---- maintenance

inline constexpr WriteAction<void(MaintenanceMode, int64_t stop_time)> analyze{"analyze"};
// The caller has already marked the server busy and hands that over. The mark is released when the backup ends.
inline constexpr WriteAction<void(bool skip_vacuum, std::shared_ptr<HeldFlag::Holder> busy)> backup{"backup"};
inline constexpr WriteAction<void()> delete_orphans{"delete_orphans"};

}  // namespace action

namespace topic {
using namespace tarvel::topic;

// Published when the types of a service have changed: its accounts must be loaded anew.
inline constexpr Topic<ServiceKey> update_all_session_accounts{"update_all_session_accounts"};
}  // namespace topic
}  // namespace tarvel::server
