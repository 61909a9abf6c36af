#include "client/http/api/APIManager.h"

#include "foundation/base/Clock.h"
#include "foundation/runtime/RuntimeTopics.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

void APIManager::Start(Publisher& publisher) {
    publisher.sub(topic::memory_maintenance_pulse, weak_from_this(), &APIManager::MaintainMemory);
}

// ---- access keys

void APIManager::AddAccess(const PermissionsPtr& permissions) {
    {
        Lock lock(lock_);
        access_keys_to_permissions_[permissions->GetAccessKey()] = permissions;
    }
    SetDirty();
}

void APIManager::DeleteAccess(const std::vector<Bytes>& access_keys) {
    {
        Lock lock(lock_);
        for (const Bytes& access_key : access_keys) access_keys_to_permissions_.erase(access_key);
    }
    SetDirty();
}

void APIManager::SetPermissions(const std::vector<PermissionsPtr>& permissions) {
    {
        Lock lock(lock_);
        Replace(permissions);
    }
    SetDirty();
}

void APIManager::Replace(const std::vector<PermissionsPtr>& permissions) {
    access_keys_to_permissions_.clear();
    for (const auto& entry : permissions) access_keys_to_permissions_[entry->GetAccessKey()] = entry;
}

std::vector<APIManager::PermissionsPtr> APIManager::GetAllPermissions() const {
    Lock lock(lock_);
    std::vector<PermissionsPtr> result;
    for (const auto& [access_key, permissions] : access_keys_to_permissions_) result.push_back(permissions);
    return result;
}

APIManager::PermissionsPtr APIManager::GetPermissions(const Bytes& access_key) const {
    Lock lock(lock_);
    auto found = access_keys_to_permissions_.find(access_key);
    if (found == access_keys_to_permissions_.end()) {
        throw DataMissing("Did not find an entry for that access key!");
    }
    return found->second;
}

// ---- sessions

Bytes APIManager::GenerateSessionKey(const Bytes& access_key) {
    Bytes session_key = GenerateKey();
    Lock lock(lock_);
    session_keys_[session_key] = {access_key, GetNow() + SESSION_EXPIRY};
    return session_key;
}

Bytes APIManager::GetAccessKey(const Bytes& session_key) {
    Lock lock(lock_);
    auto found = session_keys_.find(session_key);
    if (found == session_keys_.end()) throw DataMissing("Did not find an entry for that session key!");
    Session& session = found->second;
    if (TimeHasPassed(session.expires)) {
        session_keys_.erase(found);
        throw SessionException("That session key has expired!");
    }
    session.expires = GetNow() + SESSION_EXPIRY;
    return session.access_key;
}

void APIManager::MaintainMemory() {
    Lock lock(lock_);
    for (const auto& [access_key, permissions] : access_keys_to_permissions_) permissions->MaintainMemory();
    std::erase_if(session_keys_, [](const auto& session) { return TimeHasPassed(session.second.expires); });
}

// ---- the stored form

JsonValue APIManager::GetSerialisableTuple() const {
    Lock lock(lock_);
    return SerialisableBase::GetSerialisableTuple();
}

JsonValue APIManager::GetSerialisableInfo() const {
    JsonList list;
    for (const auto& [access_key, permissions] : access_keys_to_permissions_) {
        list.push_back(permissions->GetSerialisableTuple());
    }
    return list;
}

void APIManager::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    auto permissions = FromJson<std::vector<PermissionsPtr>>(info);
    Lock lock(lock_);
    Replace(permissions);
}

}  // namespace tarvel::client
