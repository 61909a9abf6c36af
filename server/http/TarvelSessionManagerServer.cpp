#include "server/http/TarvelSessionManagerServer.h"

#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/text/Print.h"
#include "foundation/network/repository/Account.h"
#include "foundation/runtime/database/TarvelDB.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::server {

void TarvelSessionManagerServer::Start(Publisher& publisher) {
    RefreshAllAccounts();
    publisher.sub(topic::update_all_session_accounts, weak_from_this(),
                  &TarvelSessionManagerServer::RefreshAllAccounts);
}

std::pair<Bytes, int64_t> TarvelSessionManagerServer::AddSession(const ServiceKey& service_key,
                                                                 const Bytes& access_key) {
    ReadLock loading(loading_);
    AccountPtr account = FindAccount(service_key, access_key);
    Bytes session_key = GenerateKey();
    int64_t expires = GetNow() + SESSION_LIFETIME;
    db_.Write(action::session, session_key, service_key, account->GetAccountKey(), expires);

    Lock lock(lock_);
    auto& sessions = service_keys_to_accounts_[service_key].sessions;
    std::erase_if(sessions, [](const auto& session) { return TimeHasPassed(session.second.expires); });
    sessions[session_key] = {account->GetAccountKey(), expires};
    return {std::move(session_key), expires};
}

AccountPtr TarvelSessionManagerServer::GetAccount(const ServiceKey& service_key, const Bytes& session_key) {
    Lock lock(lock_);
    auto service = service_keys_to_accounts_.find(service_key);
    if (service != service_keys_to_accounts_.end()) {
        auto& [sessions, accounts] = service->second;
        auto session = sessions.find(session_key);
        if (session != sessions.end()) {
            if (!TimeHasPassed(session->second.expires)) return accounts.at(session->second.account_key);
            sessions.erase(session);
        }
    }
    throw SessionException("Did not find that session! Try again!");
}

AccountPtr TarvelSessionManagerServer::GetAccountFromAccessKey(const ServiceKey& service_key, const Bytes& access_key) {
    ReadLock loading(loading_);
    return FindAccount(service_key, access_key);
}

AccountPtr TarvelSessionManagerServer::FindAccount(const ServiceKey& service_key, const Bytes& access_key) {
    Bytes account_key = db_.Read(action::account_key_from_access_key, service_key, access_key);
    {
        Lock lock(lock_);
        const auto& accounts = service_keys_to_accounts_[service_key].accounts;
        auto known = accounts.find(account_key);
        if (known != accounts.end()) return known->second;
    }
    AccountPtr loaded = db_.Read(action::account, service_key, account_key);
    // Another request may have been faster; its object counts.
    Lock lock(lock_);
    return service_keys_to_accounts_[service_key].accounts.try_emplace(account_key, std::move(loaded)).first->second;
}

std::map<ServiceKey, std::vector<AccountPtr>> TarvelSessionManagerServer::GetDirtyAccounts() const {
    Lock lock(lock_);
    std::map<ServiceKey, std::vector<AccountPtr>> dirty;
    for (const auto& [service_key, service] : service_keys_to_accounts_) {
        for (const auto& [account_key, account] : service.accounts) {
            if (account->IsDirty()) dirty[service_key].push_back(account);
        }
    }
    return dirty;
}

void TarvelSessionManagerServer::SaveDirtyAccounts(const std::optional<ServiceKey>& service_key) {
    auto dirty = GetDirtyAccounts();
    if (service_key) std::erase_if(dirty, [&](const auto& service) { return service.first != *service_key; });
    if (dirty.empty()) return;
    try {
        db_.WriteSynchronous(action::dirty_accounts, std::move(dirty));
    } catch (const TarvelException&) {
        // New permissions matter more than a little usage.
        PrintException();
    }
}

void TarvelSessionManagerServer::RefreshAccounts(const ServiceKey& service_key) {
    Lock dirty_objects(TG::dirty_object_lock);
    WriteLock loading(loading_);
    SaveDirtyAccounts(service_key);
    std::vector<Bytes> account_keys;
    {
        Lock lock(lock_);
        for (const auto& [account_key, account] : service_keys_to_accounts_[service_key].accounts) {
            account_keys.push_back(account_key);
        }
    }
    std::unordered_map<Bytes, AccountPtr> accounts;
    for (const Bytes& account_key : account_keys)
        accounts[account_key] = db_.Read(action::account, service_key, account_key);

    Lock lock(lock_);
    service_keys_to_accounts_[service_key].accounts = std::move(accounts);
}

void TarvelSessionManagerServer::RefreshAllAccounts(std::optional<ServiceKey> service_key) {
    Lock dirty_objects(TG::dirty_object_lock);
    WriteLock loading(loading_);
    SaveDirtyAccounts(service_key);
    std::unordered_map<ServiceKey, ServiceAccounts> loaded;
    for (StoredSession& session : db_.Read(action::sessions, service_key)) {
        auto& [sessions, accounts] = loaded[session.service_key];
        const Bytes& account_key = session.account->GetAccountKey();
        sessions[std::move(session.session_key)] = {account_key, session.expires};
        accounts[account_key] = std::move(session.account);
    }

    Lock lock(lock_);
    if (service_key) {
        service_keys_to_accounts_[*service_key] = std::move(loaded[*service_key]);
    } else {
        service_keys_to_accounts_ = std::move(loaded);
    }
}

void TarvelSessionManagerServer::KeepOnlyServices(const std::set<ServiceKey>& service_keys) {
    WriteLock loading(loading_);
    Lock lock(lock_);
    std::erase_if(service_keys_to_accounts_,
                  [&](const auto& service) { return !service_keys.contains(service.first); });
}

}  // namespace tarvel::server
