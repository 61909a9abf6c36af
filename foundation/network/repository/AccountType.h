#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "foundation/network/bandwidth/BandwidthRules.h"

namespace tarvel::repository {

class AccountType;
using AccountTypePtr = std::shared_ptr<const AccountType>;

// What the accounts of a group may do on a service, and how much they may use it. Never changed once made: a change
// makes a new one with the same key. Any thread may use it.
class AccountType {
public:
    // A content type without an entry is not permitted at all.
    using Permissions = std::map<ContentType, PermissionAction>;

    static AccountTypePtr GenerateAccountTypeFromParameters(Bytes account_type_key, std::string title,
                                                            Permissions permissions,
                                                            std::shared_ptr<BandwidthRules> bandwidth_rules);
    // With a new random key.
    static AccountTypePtr GenerateNewAccountTypeFromParameters(std::string title, Permissions permissions,
                                                               std::shared_ptr<BandwidthRules> bandwidth_rules);
    // May do everything that the service knows. For repositories and the server's administration service.
    static AccountTypePtr GenerateAdminAccountType(ServiceType service_type);
    // Returns a type without permissions, for accounts that have not been fetched yet.
    static AccountTypePtr GenerateUnknownAccountType();

    const Bytes& GetAccountTypeKey() const { return account_type_key_; }
    const std::string& GetTitle() const { return title_; }

    // A higher action includes the lower ones: petition, create, overrule.
    bool HasPermission(ContentType content_type, PermissionAction permission) const;

    // "can create accounts", one text for each permission.
    std::vector<std::string> GetPermissionStrings() const;

    bool BandwidthOK(const BandwidthTracker& bandwidth_tracker) const;
    std::vector<BandwidthGauge> GetBandwidthStringsAndGaugeTuples(const BandwidthTracker& bandwidth_tracker) const;

    std::tuple<Bytes, std::string, Permissions, std::shared_ptr<const BandwidthRules>> ToTuple() const;

    // The stored form: the server keeps the three parts in columns, the last one as its text.
    using DictionaryTuple = std::tuple<Bytes, std::string, std::shared_ptr<SerialisableDictionary>>;
    DictionaryTuple ToDictionaryTuple() const;
    static AccountTypePtr GenerateAccountTypeFromDictionaryTuple(const DictionaryTuple& tuple);

    // Returns the network form: [key, title, dictionary as text]. Reading it throws InsufficientCredentialsException
    // for an invalid key.
    JsonValue ToSerialisableTuple() const;
    static AccountTypePtr GenerateAccountTypeFromSerialisableTuple(const JsonValue& tuple);

    std::string ToString() const { return "AccountType: " + title_; }

private:
    AccountType(Bytes account_type_key, std::string title, Permissions permissions,
                std::shared_ptr<BandwidthRules> bandwidth_rules);

    Bytes account_type_key_;
    std::string title_;
    Permissions permissions_;
    std::shared_ptr<BandwidthRules> bandwidth_rules_;
};

// What an editor of account types offers for a service: each content type with its actions, "not permitted" first.
using PossiblePermissions = std::vector<std::pair<ContentType, std::vector<std::optional<PermissionAction>>>>;
PossiblePermissions GetPossiblePermissions(ServiceType service_type);

}  // namespace tarvel::repository

// In the arguments of a request an account type stands as its sent form.
template <>
struct tarvel::JsonTraits<tarvel::repository::AccountTypePtr> {
    static JsonValue Write(const repository::AccountTypePtr& type) { return type->ToSerialisableTuple(); }
    static repository::AccountTypePtr Read(const JsonValue& value) {
        return repository::AccountType::GenerateAccountTypeFromSerialisableTuple(value);
    }
};
