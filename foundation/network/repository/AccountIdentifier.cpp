#include "foundation/network/repository/AccountIdentifier.h"

namespace tarvel::repository {

namespace {

enum Kind : int { TYPE_ACCOUNT_KEY = 1, TYPE_CONTENT = 2 };

}  // namespace

std::string AccountIdentifier::ToString() const {
    return "Account Identifier: " +
           (HasAccountKey() ? "account key " + GetAccountKey().ToHex() : "content " + GetContent().ToString());
}

bool operator==(const AccountIdentifier& a, const AccountIdentifier& b) {
    if (a.HasAccountKey() != b.HasAccountKey()) return false;
    return a.HasAccountKey() ? a.GetAccountKey() == b.GetAccountKey() : a.GetContent() == b.GetContent();
}

JsonValue AccountIdentifier::GetSerialisableInfo() const {
    return HasAccountKey() ? ToJsonList(TYPE_ACCOUNT_KEY, GetAccountKey())
                           : ToJsonList(TYPE_CONTENT, std::get<ContentPtr>(data_));
}

void AccountIdentifier::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Kind kind;
    JsonValue data;
    ReadJsonList(info, kind, data);
    if (kind == TYPE_ACCOUNT_KEY) {
        data_ = FromJson<Bytes>(data);
    } else if (kind == TYPE_CONTENT) {
        data_ = FromJson<ContentPtr>(data);
    } else {
        throw SerialisationException("An account can be named by its key or by content, not otherwise!");
    }
}

}  // namespace tarvel::repository
