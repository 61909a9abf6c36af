#include "foundation/network/repository/AccountType.h"

#include <algorithm>

#include "foundation/base/model/Keys.h"

namespace tarvel::repository {

AccountType::AccountType(Bytes account_type_key, std::string title, Permissions permissions,
                         std::shared_ptr<BandwidthRules> bandwidth_rules)
    : account_type_key_(std::move(account_type_key)),
      title_(std::move(title)),
      permissions_(std::move(permissions)),
      bandwidth_rules_(std::move(bandwidth_rules)) {}

AccountTypePtr AccountType::GenerateAccountTypeFromParameters(Bytes account_type_key, std::string title,
                                                              Permissions permissions,
                                                              std::shared_ptr<BandwidthRules> bandwidth_rules) {
    return AccountTypePtr(new AccountType(std::move(account_type_key), std::move(title), std::move(permissions),
                                          std::move(bandwidth_rules)));
}

AccountTypePtr AccountType::GenerateNewAccountTypeFromParameters(std::string title, Permissions permissions,
                                                                 std::shared_ptr<BandwidthRules> bandwidth_rules) {
    return GenerateAccountTypeFromParameters(GenerateKey(), std::move(title), std::move(permissions),
                                             std::move(bandwidth_rules));
}

AccountTypePtr AccountType::GenerateAdminAccountType(ServiceType service_type) {
    Permissions permissions = {{CONTENT_TYPE_ACCOUNTS, PERMISSION_ACTION_OVERRULE},
                               {CONTENT_TYPE_ACCOUNT_TYPES, PERMISSION_ACTION_OVERRULE}};
    if (Contains(REPOSITORIES, service_type)) {
        for (ContentType content_type : REPOSITORY_CONTENT_TYPES)
            permissions[content_type] = PERMISSION_ACTION_OVERRULE;
    } else if (service_type == SERVER_ADMIN) {
        permissions[CONTENT_TYPE_SERVICES] = PERMISSION_ACTION_OVERRULE;
    } else {
        throw TarvelException("Do not have a default admin account type set up for this service yet!");
    }
    return GenerateNewAccountTypeFromParameters("administrator", std::move(permissions),
                                                std::make_shared<BandwidthRules>());
}

AccountTypePtr AccountType::GenerateUnknownAccountType() {
    auto no_requests = std::make_shared<BandwidthRules>();
    no_requests->AddRule(BANDWIDTH_TYPE_REQUESTS, std::nullopt, 0);
    return GenerateNewAccountTypeFromParameters("unknown account", {}, std::move(no_requests));
}

bool AccountType::HasPermission(ContentType content_type, PermissionAction permission) const {
    auto granted = permissions_.find(content_type);
    // Actions that this version does not know permit nothing.
    return granted != permissions_.end() && permission >= PERMISSION_ACTION_PETITION && granted->second >= permission &&
           granted->second <= PERMISSION_ACTION_OVERRULE;
}

std::vector<std::string> AccountType::GetPermissionStrings() const {
    std::vector<std::string> result;
    for (const PermissionText& known : permission_pair_string_lookup) {
        auto granted = permissions_.find(known.content_type);
        if (granted != permissions_.end() && granted->second == known.action) result.emplace_back(known.text);
    }
    return result;
}

bool AccountType::BandwidthOK(const BandwidthTracker& bandwidth_tracker) const {
    return bandwidth_rules_->CanStartRequest(bandwidth_tracker);
}

std::vector<BandwidthGauge> AccountType::GetBandwidthStringsAndGaugeTuples(
    const BandwidthTracker& bandwidth_tracker) const {
    return bandwidth_rules_->GetBandwidthStringsAndGaugeTuples(bandwidth_tracker);
}

std::tuple<Bytes, std::string, AccountType::Permissions, std::shared_ptr<const BandwidthRules>> AccountType::ToTuple()
    const {
    return {account_type_key_, title_, permissions_, bandwidth_rules_};
}

AccountType::DictionaryTuple AccountType::ToDictionaryTuple() const {
    auto dictionary = std::make_shared<SerialisableDictionary>();
    dictionary->Set("permissions", permissions_);
    dictionary->Set("bandwidth_rules", bandwidth_rules_);
    return {account_type_key_, title_, std::move(dictionary)};
}

AccountTypePtr AccountType::GenerateAccountTypeFromDictionaryTuple(const DictionaryTuple& tuple) {
    const auto& [account_type_key, title, dictionary] = tuple;
    return GenerateAccountTypeFromParameters(account_type_key, title, dictionary->Get<Permissions>("permissions"),
                                             dictionary->Get<BandwidthRules>("bandwidth_rules"));
}

JsonValue AccountType::ToSerialisableTuple() const {
    auto [account_type_key, title, dictionary] = ToDictionaryTuple();
    return ToJsonList(account_type_key, title, dictionary->DumpToString());
}

AccountTypePtr AccountType::GenerateAccountTypeFromSerialisableTuple(const JsonValue& tuple) {
    Bytes account_type_key;
    try {
        account_type_key = FromJson<Bytes>(At(tuple, 0));
    } catch (const SerialisationException&) {
        throw InsufficientCredentialsException("Could not decode that account type key!");
    }
    return GenerateAccountTypeFromDictionaryTuple(
        {std::move(account_type_key), FromJson<std::string>(At(tuple, 1)),
         CreateFromString<SerialisableDictionary>(FromJson<std::string>(At(tuple, 2)))});
}

// The actions that mean something for a content type are those with a text.
PossiblePermissions GetPossiblePermissions(ServiceType service_type) {
    std::vector<ContentType> content_types = {CONTENT_TYPE_ACCOUNTS, CONTENT_TYPE_ACCOUNT_TYPES};
    if (service_type == FILE_REPOSITORY) {
        content_types.push_back(CONTENT_TYPE_FILES);
    } else if (service_type == TAG_REPOSITORY) {
        content_types.insert(content_types.end(),
                             {CONTENT_TYPE_MAPPINGS, CONTENT_TYPE_TAG_PARENTS, CONTENT_TYPE_TAG_SIBLINGS});
    } else if (service_type == SERVER_ADMIN) {
        content_types.push_back(CONTENT_TYPE_SERVICES);
    }
    PossiblePermissions result;
    for (ContentType content_type : content_types) {
        auto& [_, actions] = result.emplace_back(content_type, std::vector<std::optional<PermissionAction>>());
        for (const PermissionText& known : permission_pair_string_lookup) {
            if (known.content_type == content_type) actions.push_back(known.action);
        }
    }
    return result;
}

}  // namespace tarvel::repository
