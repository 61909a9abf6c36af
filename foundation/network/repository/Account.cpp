#include "foundation/network/repository/Account.h"

#include <fmt/format.h>

#include "foundation/base/Clock.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::repository {

BannedInfo BannedInfo::FromJson(const JsonValue& value) {
    BannedInfo info;
    ReadJsonList(value, info.reason, info.created, info.expires);
    return info;
}

Account::Account(Bytes account_key, AccountTypePtr account_type, int64_t created, std::optional<int64_t> expires,
                 std::optional<BannedInfo> banned_info, std::shared_ptr<BandwidthTracker> bandwidth_tracker)
    : account_key_(std::move(account_key)),
      account_type_(std::move(account_type)),
      created_(created),
      bandwidth_tracker_(bandwidth_tracker ? std::move(bandwidth_tracker) : std::make_shared<BandwidthTracker>()),
      expires_(expires),
      banned_info_(std::move(banned_info)) {}

AccountPtr Account::GenerateUnknownAccount(Bytes account_key) {
    return std::make_shared<Account>(std::move(account_key), AccountType::GenerateUnknownAccountType(), 0,
                                     std::nullopt);
}

bool Account::IsBanned() const {
    if (banned_info_ && TimeHasPassed(banned_info_->expires)) banned_info_.reset();
    return banned_info_.has_value();
}

std::string Account::GetBannedString() const {
    if (!IsBanned()) return "not banned";
    return fmt::format("banned {}, {} because: {}", TimestampToPrettyTimeDelta(banned_info_->created),
                       ConvertTimestampToPrettyExpires(banned_info_->expires), banned_info_->reason);
}

void Account::CheckFunctional() const {
    if (created_ == 0) throw InsufficientCredentialsException("account is unsynced");
    if (HasPermission(CONTENT_TYPE_SERVICES, PERMISSION_ACTION_OVERRULE)) return;

    Lock lock(lock_);
    if (IsBanned()) throw InsufficientCredentialsException("This account is banned: " + GetBannedString());
    if (TimeHasPassed(expires_)) {
        throw InsufficientCredentialsException("This account is expired: " + ConvertTimestampToPrettyExpires(expires_));
    }
    if (!account_type_->BandwidthOK(*bandwidth_tracker_)) {
        throw BandwidthException("account has exceeded bandwidth");
    }
}

bool Account::IsFunctional() const {
    try {
        CheckFunctional();
        return true;
    } catch (const NetworkException&) {
        return false;
    }
}

std::string Account::GetStatusString() const {
    try {
        CheckFunctional();
        return "account is functional";
    } catch (const NetworkException& error) {
        return error.what();
    }
}

void Account::CheckPermission(ContentType content_type, PermissionAction action) const {
    if (!HasPermission(content_type, action)) {
        throw InsufficientCredentialsException("You do not have permission to do that.");
    }
}

bool Account::HasPermission(ContentType content_type, PermissionAction action) const {
    return account_type_->HasPermission(content_type, action);
}

void Account::Ban(std::string reason, int64_t created, std::optional<int64_t> expires) {
    Lock lock(lock_);
    banned_info_ = {std::move(reason), created, expires};
    dirty_ = true;
}

void Account::Unban() {
    Lock lock(lock_);
    banned_info_.reset();
    dirty_ = true;
}

void Account::SetExpires(std::optional<int64_t> expires) {
    Lock lock(lock_);
    expires_ = expires;
    dirty_ = true;
}

void Account::ReportDataUsed(int64_t num_bytes) {
    Lock lock(lock_);
    bandwidth_tracker_->ReportDataUsed(num_bytes);
    dirty_ = true;
}

void Account::ReportRequestUsed() {
    Lock lock(lock_);
    bandwidth_tracker_->ReportRequestUsed();
    dirty_ = true;
}

std::string Account::GetExpiresString() const {
    Lock lock(lock_);
    return IsBanned() ? GetBannedString() : ConvertTimestampToPrettyExpires(expires_);
}

std::string Account::GetBandwidthCurrentMonthSummary() const {
    return bandwidth_tracker_->GetCurrentMonthSummary();
}

std::vector<BandwidthGauge> Account::GetBandwidthStringsAndGaugeTuples() const {
    return account_type_->GetBandwidthStringsAndGaugeTuples(*bandwidth_tracker_);
}

bool Account::IsDirty() const {
    Lock lock(lock_);
    return dirty_;
}

void Account::SetClean() {
    Lock lock(lock_);
    dirty_ = false;
}

std::string Account::ToString() const {
    return fmt::format("{} -- created {}", account_type_->GetTitle(), TimestampToPrettyTimeDelta(created_));
}

std::tuple<Bytes, AccountTypePtr, int64_t, std::optional<int64_t>, std::optional<BannedInfo>,
           std::shared_ptr<const BandwidthTracker>>
Account::ToTuple() const {
    Lock lock(lock_);
    return {account_key_, account_type_, created_, expires_, banned_info_, bandwidth_tracker_};
}

Account::DictionaryTuple Account::GenerateTupleFromAccount(const Account& account) {
    auto dictionary = std::make_shared<SerialisableDictionary>();
    Lock lock(account.lock_);
    dictionary->Set("banned_info", account.banned_info_);
    dictionary->Set("bandwidth_tracker", account.bandwidth_tracker_->Duplicate());
    return {account.account_key_, account.account_type_, account.created_, account.expires_, std::move(dictionary)};
}

AccountPtr Account::GenerateAccountFromTuple(const DictionaryTuple& tuple) {
    const auto& [account_key, account_type, created, expires, dictionary] = tuple;
    return std::make_shared<Account>(account_key, account_type, created, expires,
                                     dictionary->Get<std::optional<BannedInfo>>("banned_info"),
                                     dictionary->Get<BandwidthTracker>("bandwidth_tracker"));
}

JsonValue Account::GenerateSerialisableTupleFromAccount(const Account& account) {
    auto [account_key, account_type, created, expires, dictionary] = GenerateTupleFromAccount(account);
    return ToJsonList(account_key, account_type, created, expires, dictionary->DumpToString());
}

AccountPtr Account::GenerateAccountFromSerialisableTuple(const JsonValue& tuple) {
    DictionaryTuple parts;
    auto& [account_key, account_type, created, expires, dictionary] = parts;
    std::string dictionary_text;
    ReadJsonList(tuple, account_key, account_type, created, expires, dictionary_text);
    dictionary = CreateFromString<SerialisableDictionary>(dictionary_text);
    return GenerateAccountFromTuple(parts);
}

}  // namespace tarvel::repository
