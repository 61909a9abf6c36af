#pragma once

#include <string>
#include <string_view>

#include "client/downloader/parsing/StringMatch.h"
#include "foundation/base/TextLookup.h"

namespace tarvel::client {

enum CredentialType : int {
    CREDENTIAL_TYPE_TEXT = 0,
    CREDENTIAL_TYPE_PASS = 1,
};
inline constexpr TextLookup<CredentialType, 2> credential_type_str_lookup{{{
    {CREDENTIAL_TYPE_TEXT, "normal"},
    {CREDENTIAL_TYPE_PASS, "hidden (password)"},
}}};

// One thing that a login script asks the user for. A copyable value.
class LoginCredentialDefinition
    : public SerialisableNamed<LoginCredentialDefinition, SERIALISABLE_TYPE_LOGIN_CREDENTIAL_DEFINITION, 1> {
public:
    explicit LoginCredentialDefinition(std::string name = "username", CredentialType type = CREDENTIAL_TYPE_TEXT,
                                       StringMatch string_match = {})
        : Serialisable(std::move(name)), type_(type), string_match_(std::move(string_match)) {}

    CredentialType GetType() const { return type_; }
    void SetType(CredentialType type) { type_ = type; }
    const StringMatch& GetStringMatch() const { return string_match_; }
    void SetStringMatch(StringMatch string_match) { string_match_ = std::move(string_match); }
    bool ShouldHide() const { return type_ == CREDENTIAL_TYPE_PASS; }

    // Throws ValidationException. Its text is stored and shown, so it never quotes the credential.
    void Test(std::string_view text) const;

protected:
    JsonValue GetSerialisableInfo() const override { return ToJsonList(type_, string_match_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override { ReadJsonList(info, type_, string_match_); }

private:
    CredentialType type_;
    StringMatch string_match_;
};

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::LoginCredentialDefinition>
    : tarvel::StoredByValue<tarvel::client::LoginCredentialDefinition> {};
