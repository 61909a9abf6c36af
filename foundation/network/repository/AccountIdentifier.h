#pragma once

#include <string>
#include <variant>

#include "foundation/network/repository/Content.h"

namespace tarvel::repository {

// Names an account either by its key or by something that it uploaded. Never changed once made.
class AccountIdentifier : public Serialisable<AccountIdentifier, SERIALISABLE_TYPE_ACCOUNT_IDENTIFIER, 1> {
public:
    AccountIdentifier() = default;
    explicit AccountIdentifier(Bytes account_key) : data_(std::move(account_key)) {}
    explicit AccountIdentifier(ContentPtr content) : data_(std::move(content)) {}

    bool HasAccountKey() const { return std::holds_alternative<Bytes>(data_); }
    bool HasContent() const { return !HasAccountKey(); }

    // Throw std::bad_variant_access for an identifier of the other kind.
    const Bytes& GetAccountKey() const { return std::get<Bytes>(data_); }
    const Content& GetContent() const { return *std::get<ContentPtr>(data_); }

    std::string ToString() const;

    friend bool operator==(const AccountIdentifier& a, const AccountIdentifier& b);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    std::variant<Bytes, ContentPtr> data_;
};

}  // namespace tarvel::repository
