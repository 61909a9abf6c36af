#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "foundation/base/Mutex.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"
#include "foundation/network/repository/AccountType.h"

namespace tarvel::repository {

struct BannedInfo {
    std::string reason;
    int64_t created = 0;
    std::optional<int64_t> expires;
    bool operator==(const BannedInfo&) const = default;

    JsonValue ToJson() const { return ToJsonList(reason, created, expires); }
    static BannedInfo FromJson(const JsonValue& value);
};

class Account;
using AccountPtr = std::shared_ptr<Account>;

// A user of one service, as its server knows them. The server keeps one object for each account in use, which every
// request of that account checks and charges; the client keeps a copy of its own. Any thread may call it.
//
// Each change and each charge marks it dirty. Whoever saves it calls SetClean first and takes the form to be saved
// then, so that a change made meanwhile marks it again.
class Account {
public:
    Account(Bytes account_key, AccountTypePtr account_type, int64_t created, std::optional<int64_t> expires,
            std::optional<BannedInfo> banned_info = std::nullopt,
            std::shared_ptr<BandwidthTracker> bandwidth_tracker = nullptr);

    // Returns a placeholder account without permissions, for use until the server has sent the real one.
    static AccountPtr GenerateUnknownAccount(Bytes account_key = {});

    const Bytes& GetAccountKey() const { return account_key_; }
    const AccountTypePtr& GetAccountType() const { return account_type_; }

    // Throws what keeps the account from working: InsufficientCredentialsException when it is not synchronised, banned
    // or expired, BandwidthException when it has used too much. An administrator of the server is never locked out.
    void CheckFunctional() const;
    bool IsFunctional() const;
    std::string GetStatusString() const;  // "account is functional", or what CheckFunctional throws

    void CheckPermission(ContentType content_type, PermissionAction action) const;
    bool HasPermission(ContentType content_type, PermissionAction action) const;

    void Ban(std::string reason, int64_t created, std::optional<int64_t> expires);
    void Unban();
    void SetExpires(std::optional<int64_t> expires);

    void ReportDataUsed(int64_t num_bytes);
    void ReportRequestUsed();

    std::string GetExpiresString() const;  // tells of a ban while there is one
    std::string GetBandwidthCurrentMonthSummary() const;
    std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples() const;

    bool IsDirty() const;
    void SetClean();

    std::string ToString() const;  // "administrator -- created 3 days ago"

    std::tuple<Bytes, AccountTypePtr, int64_t, std::optional<int64_t>, std::optional<BannedInfo>,
               std::shared_ptr<const BandwidthTracker>>
    ToTuple() const;

    // The stored form: key, type, created, expires, and the rest as a dictionary that shares nothing with the account.
    using DictionaryTuple =
        std::tuple<Bytes, AccountTypePtr, int64_t, std::optional<int64_t>, std::shared_ptr<SerialisableDictionary>>;
    static DictionaryTuple GenerateTupleFromAccount(const Account& account);
    static AccountPtr GenerateAccountFromTuple(const DictionaryTuple& tuple);

    // The sent form, of plain data, with the dictionary as its text.
    static JsonValue GenerateSerialisableTupleFromAccount(const Account& account);
    static AccountPtr GenerateAccountFromSerialisableTuple(const JsonValue& tuple);

private:
    bool IsBanned() const REQUIRES(lock_);
    std::string GetBannedString() const REQUIRES(lock_);

    const Bytes account_key_;
    const AccountTypePtr account_type_;
    const int64_t created_;  // 0: not synchronised
    const std::shared_ptr<BandwidthTracker> bandwidth_tracker_;

    std::optional<int64_t> expires_ GUARDED_BY(lock_);
    mutable std::optional<BannedInfo> banned_info_ GUARDED_BY(lock_);  // dropped by the first look after it ran out
    bool dirty_ GUARDED_BY(lock_) = false;
    mutable Mutex lock_;
};

}  // namespace tarvel::repository

// In the arguments of a request an account stands as its sent form.
template <>
struct tarvel::JsonTraits<tarvel::repository::AccountPtr> {
    static JsonValue Write(const repository::AccountPtr& account) {
        return repository::Account::GenerateSerialisableTupleFromAccount(*account);
    }
    static repository::AccountPtr Read(const JsonValue& value) {
        return repository::Account::GenerateAccountFromSerialisableTuple(value);
    }
};
