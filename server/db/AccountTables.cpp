#include "server/db/AccountTables.h"

#include <algorithm>

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Keys.h"
#include "foundation/files/reading/Sha256.h"
#include "foundation/runtime/database/DatabaseTables.h"

namespace tarvel::server {

void AccountTables::CreateTables() {
    db_.Execute(
        "CREATE TABLE accounts (account_id INTEGER PRIMARY KEY, service_id INTEGER, account_key BLOB_BYTES, "
        "hashed_access_key BLOB_BYTES, account_type_id INTEGER, created INTEGER, expires INTEGER, dictionary_string "
        "TEXT);");
    CreateIndex(db_, "accounts", {"account_key"}, true);
    CreateIndex(db_, "accounts", {"hashed_access_key"}, true);
    db_.Execute(
        "CREATE TABLE account_scores (service_id INTEGER, account_id INTEGER, score_type INTEGER, score INTEGER, "
        "PRIMARY KEY (service_id, account_id, score_type));");
    db_.Execute(
        "CREATE TABLE account_types (account_type_id INTEGER PRIMARY KEY, service_id INTEGER, account_type_key "
        "BLOB_BYTES, title TEXT, dictionary_string TEXT);");
    db_.Execute(
        "CREATE TABLE registration_keys (registration_key BLOB_BYTES PRIMARY KEY, service_id INTEGER, account_type_id "
        "INTEGER, account_key BLOB_BYTES, access_key BLOB_BYTES UNIQUE, expires INTEGER);");
    db_.Execute(
        "CREATE TABLE sessions (session_key BLOB_BYTES, service_id INTEGER, account_id INTEGER, expires INTEGER);");
}

void AccountTables::DeleteService(int64_t service_id) {
    for (std::string table : {"accounts", "account_scores", "account_types", "registration_keys", "sessions"}) {
        db_.Execute(fmt::format("DELETE FROM {} WHERE service_id = ?;", table), service_id);
    }
    account_types_.erase(service_id);
}

// ---- account types

const AccountTables::AccountTypesById& AccountTables::GetAccountTypesById(int64_t service_id) {
    auto found = account_types_.find(service_id);
    if (found == account_types_.end()) {
        AccountTypesById types;
        for (auto [id, key, title, dictionary] : db_.Query<int64_t, Bytes, std::string, std::string>(
                 "SELECT account_type_id, account_type_key, title, dictionary_string FROM account_types WHERE "
                 "service_id = ?;",
                 service_id)) {
            types[id] = repository::AccountType::GenerateAccountTypeFromDictionaryTuple(
                {key, title, CreateFromString<SerialisableDictionary>(dictionary)});
        }
        found = account_types_.emplace(service_id, std::move(types)).first;
    }
    return found->second;
}

AccountTypePtr AccountTables::GetAccountType(int64_t service_id, int64_t account_type_id) {
    const AccountTypesById& types = GetAccountTypesById(service_id);
    auto found = types.find(account_type_id);
    // One account in disorder must not keep the others from being loaded.
    return found == types.end() ? repository::AccountType::GenerateUnknownAccountType() : found->second;
}

int64_t AccountTables::AddAccountType(int64_t service_id, const repository::AccountType& account_type) {
    account_types_.erase(service_id);
    auto [key, title, dictionary] = account_type.ToDictionaryTuple();
    return *db_.Insert(
        "INSERT INTO account_types (service_id, account_type_key, title, dictionary_string) VALUES (?, ?, ?, ?);",
        service_id, key, title, dictionary->DumpToString());
}

int64_t AccountTables::GetAccountTypeId(int64_t service_id, const Bytes& account_type_key) {
    for (const auto& [id, type] : GetAccountTypesById(service_id)) {
        if (type->GetAccountTypeKey() == account_type_key) return id;
    }
    throw NotFoundException("Could not find that account type in db for this service.");
}

std::vector<AccountTypePtr> AccountTables::GetAccountTypes(int64_t service_id) {
    std::vector<AccountTypePtr> types;
    for (const auto& [id, type] : GetAccountTypesById(service_id)) types.push_back(type);
    return types;
}

void AccountTables::SetAccountTypes(int64_t service_id, const std::vector<AccountTypePtr>& account_types,
                                    const std::map<Bytes, Bytes>& replacement_keys) {
    const AccountTypesById old_types = GetAccountTypesById(service_id);
    auto is_listed = [&](const Bytes& key) {
        return std::ranges::any_of(account_types, [&](const auto& type) { return type->GetAccountTypeKey() == key; });
    };

    for (const AccountTypePtr& type : account_types) {
        auto [key, title, dictionary] = type->ToDictionaryTuple();
        int64_t changed = db_.Execute(
            "UPDATE account_types SET title = ?, dictionary_string = ? WHERE service_id = ? AND account_type_key = ?;",
            title, dictionary->DumpToString(), service_id, key);
        if (changed == 0) AddAccountType(service_id, *type);
    }
    account_types_.erase(service_id);

    for (const auto& [id, type] : old_types) {
        if (is_listed(type->GetAccountTypeKey())) continue;
        auto replacement = replacement_keys.find(type->GetAccountTypeKey());
        if (replacement == replacement_keys.end() || !is_listed(replacement->second)) {
            throw NotFoundException("Was missing a replacement account_type_key.");
        }
        int64_t new_id = GetAccountTypeId(service_id, replacement->second);
        for (std::string table : {"accounts", "registration_keys"}) {
            db_.Execute(
                fmt::format("UPDATE {} SET account_type_id = ? WHERE service_id = ? AND account_type_id = ?;", table),
                new_id, service_id, id);
        }
        db_.Execute("DELETE FROM account_types WHERE account_type_id = ?;", id);
    }
    account_types_.erase(service_id);
}

// ---- from a registration key to an account

void AccountTables::AddRegistrationKey(int64_t service_id, const Bytes& registration_key, int64_t account_type_id,
                                       std::optional<int64_t> expires) {
    db_.Execute(
        "INSERT INTO registration_keys (registration_key, service_id, account_type_id, account_key, access_key, "
        "expires) VALUES (?, ?, ?, ?, ?, ?);",
        GetSHA256(registration_key), service_id, account_type_id, GenerateKey(), GetSHA256(GenerateKey()), expires);
}

Bytes AccountTables::MakeAccessKey(int64_t service_id, const Bytes& registration_key) {
    Bytes access_key = GenerateKey();
    int64_t changed =
        db_.Execute("UPDATE registration_keys SET access_key = ? WHERE service_id = ? AND registration_key = ?;",
                    GetSHA256(access_key), service_id, GetSHA256(registration_key));
    if (changed == 0) {
        throw InsufficientCredentialsException("The service could not find that registration key in its database.");
    }
    return access_key;
}

Bytes AccountTables::MakeAdministratorAccessKey(int64_t service_id) {
    const auto account_type_id =
        db_.QueryOne<int64_t>("SELECT MIN(account_type_id) FROM account_types WHERE service_id = ?;", service_id);
    const Bytes registration_key = GenerateKey();
    AddRegistrationKey(service_id, registration_key, account_type_id.value(), std::nullopt);
    return MakeAccessKey(service_id, registration_key);
}

void AccountTables::HashAccessKeys() {
    for (const Bytes& access_key : db_.QueryList<Bytes>("SELECT access_key FROM registration_keys;")) {
        db_.Execute("UPDATE registration_keys SET access_key = ? WHERE access_key = ?;", GetSHA256(access_key),
                    access_key);
    }
}

bool AccountTables::VerifyAccessKey(int64_t service_id, const Bytes& access_key) {
    return db_
        .QueryOne<int>(
            "SELECT 1 FROM accounts WHERE service_id = ?1 AND hashed_access_key = ?2 UNION ALL SELECT 1 FROM "
            "registration_keys WHERE service_id = ?1 AND access_key = ?2;",
            service_id, GetSHA256(access_key))
        .has_value();
}

Bytes AccountTables::GetAccountKeyFromAccessKey(int64_t service_id, const Bytes& access_key) {
    Bytes hashed_access_key = GetSHA256(access_key);
    auto account_key =
        db_.QueryOne<Bytes>("SELECT account_key FROM accounts WHERE service_id = ? AND hashed_access_key = ?;",
                            service_id, hashed_access_key);
    if (account_key) return *account_key;

    auto registration = db_.QueryOne<Bytes, int64_t, std::optional<int64_t>>(
        "SELECT account_key, account_type_id, expires FROM registration_keys WHERE service_id = ? AND access_key = ?;",
        service_id, hashed_access_key);
    if (!registration) {
        throw InsufficientCredentialsException("The service could not find that account in its database.");
    }
    auto [new_account_key, account_type_id, expires] = *registration;
    db_.Execute("DELETE FROM registration_keys WHERE access_key = ?;", hashed_access_key);

    repository::Account account(new_account_key, GetAccountType(service_id, account_type_id), GetNow(), expires);
    auto [key, type, created, same_expires, dictionary] = repository::Account::GenerateTupleFromAccount(account);
    db_.Execute(
        "INSERT INTO accounts (service_id, account_key, hashed_access_key, account_type_id, created, expires, "
        "dictionary_string) VALUES (?, ?, ?, ?, ?, ?, ?);",
        service_id, key, hashed_access_key, account_type_id, created, expires, dictionary->DumpToString());
    return new_account_key;
}

// ---- accounts

bool AccountTables::HasAccounts(int64_t service_id) {
    return db_.QueryOne<int>("SELECT 1 FROM accounts WHERE service_id = ? LIMIT 1;", service_id).has_value();
}

int64_t AccountTables::GetAccountId(int64_t service_id, const Bytes& account_key) {
    auto id = db_.QueryOne<int64_t>("SELECT account_id FROM accounts WHERE service_id = ? AND account_key = ?;",
                                    service_id, account_key);
    if (!id) {
        throw InsufficientCredentialsException("The service could not find that account key in its database.");
    }
    return *id;
}

AccountPtr AccountTables::GetAccount(int64_t account_id) {
    auto row = db_.QueryOne<int64_t, Bytes, int64_t, int64_t, std::optional<int64_t>, std::string>(
        "SELECT service_id, account_key, account_type_id, created, expires, dictionary_string FROM accounts WHERE "
        "account_id = ?;",
        account_id);
    if (!row) throw DataMissing("Account id error in database");
    auto& [service_id, account_key, account_type_id, created, expires, dictionary] = *row;
    return repository::Account::GenerateAccountFromTuple({account_key, GetAccountType(service_id, account_type_id),
                                                          created, expires,
                                                          CreateFromString<SerialisableDictionary>(dictionary)});
}

void AccountTables::SaveAccount(int64_t service_id, repository::Account& account) {
    account.SetClean();
    auto [account_key, account_type, created, expires, dictionary] =
        repository::Account::GenerateTupleFromAccount(account);
    // A type that is gone was replaced meanwhile.
    db_.Execute(
        "UPDATE accounts SET account_type_id = COALESCE((SELECT account_type_id FROM account_types WHERE service_id = "
        "?1 AND account_type_key = ?2), account_type_id), expires = ?3, dictionary_string = ?4 WHERE service_id = ?1 "
        "AND account_key = ?5;",
        service_id, account_type->GetAccountTypeKey(), expires, dictionary->DumpToString(), account_key);
}

// ---- sessions

void AccountTables::AddSession(const Bytes& session_key, int64_t service_id, int64_t account_id, int64_t expires) {
    db_.Execute("INSERT INTO sessions (session_key, service_id, account_id, expires) VALUES (?, ?, ?, ?);", session_key,
                service_id, account_id, expires);
}

std::vector<StoredSession> AccountTables::GetSessions(std::optional<int64_t> service_id) {
    db_.Execute("DELETE FROM sessions WHERE expires < ?;", GetNow());
    std::map<int64_t, AccountPtr> accounts;
    std::vector<StoredSession> sessions;
    for (auto [session_key, service_key, account_id, expires] :
         db_.Query<Bytes, ServiceKey, int64_t, int64_t>("SELECT session_key, service_key, account_id, expires FROM "
                                                        "sessions CROSS JOIN services USING (service_id) "
                                                        "WHERE ?1 IS NULL OR service_id = ?1;",
                                                        service_id)) {
        AccountPtr& account = accounts[account_id];
        if (!account) account = GetAccount(account_id);
        sessions.push_back({session_key, service_key, account, expires});
    }
    return sessions;
}

}  // namespace tarvel::server
