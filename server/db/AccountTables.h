#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "foundation/network/repository/Account.h"
#include "foundation/runtime/database/Sqlite.h"
#include "server/db/DatabaseActions.h"

namespace tarvel::server {

// The accounts of all services, their types, the keys that make them, and their sessions. Owned by the database and
// used on its thread. No key by which somebody gets in is stored, only its SHA-256.
class AccountTables {
public:
    explicit AccountTables(Sqlite& db) : db_(db) {}

    void CreateTables();
    void DeleteService(int64_t service_id);          // all that a service has here
    void ForgetCached() { account_types_.clear(); }  // after a rollback

    // ---- account types of a service

    int64_t AddAccountType(int64_t service_id, const repository::AccountType& account_type);
    int64_t GetAccountTypeId(int64_t service_id, const Bytes& account_type_key);  // throws NotFoundException
    std::vector<AccountTypePtr> GetAccountTypes(int64_t service_id);
    // Replaces the whole list. The accounts of a deleted type go to its replacement, which must be in the new list.
    void SetAccountTypes(int64_t service_id, const std::vector<AccountTypePtr>& account_types,
                         const std::map<Bytes, Bytes>& replacement_keys);

    // ---- from a registration key to an account

    void AddRegistrationKey(int64_t service_id, const Bytes& registration_key, int64_t account_type_id,
                            std::optional<int64_t> expires);
    // Returns a new access key, which invalidates the previous one.
    Bytes MakeAccessKey(int64_t service_id, const Bytes& registration_key);
    // Invites one more administrator to a service whose account types are still those that it was made with.
    Bytes MakeAdministratorAccessKey(int64_t service_id);
    // Replaces the clear access keys of older databases by their hashes.
    void HashAccessKeys();
    bool VerifyAccessKey(int64_t service_id, const Bytes& access_key);
    // Creates the account when the key is first used.
    Bytes GetAccountKeyFromAccessKey(int64_t service_id, const Bytes& access_key);

    // ---- accounts

    bool HasAccounts(int64_t service_id);
    int64_t GetAccountId(int64_t service_id, const Bytes& account_key);  // throws InsufficientCredentialsException
    AccountPtr GetAccount(int64_t account_id);
    // Stores the account and marks it clean.
    void SaveAccount(int64_t service_id, repository::Account& account);

    // ---- sessions

    void AddSession(const Bytes& session_key, int64_t service_id, int64_t account_id, int64_t expires);
    std::vector<StoredSession> GetSessions(std::optional<int64_t> service_id);  // deletes those that are over

private:
    using AccountTypesById = std::map<int64_t, AccountTypePtr>;
    const AccountTypesById& GetAccountTypesById(int64_t service_id);
    AccountTypePtr GetAccountType(int64_t service_id, int64_t account_type_id);

    Sqlite& db_;
    std::map<int64_t, AccountTypesById> account_types_;  // by service id, of those asked for
};

}  // namespace tarvel::server
