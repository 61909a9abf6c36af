#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "client/downloader/parsing/StoredByValue.h"
#include "foundation/base/text/Regex.h"

namespace tarvel::client {

enum StringMatchType : int {
    STRING_MATCH_FIXED = 0,
    STRING_MATCH_FLEXIBLE = 1,
    STRING_MATCH_REGEX = 2,
    STRING_MATCH_ANY = 3,
};

// What a flexible match accepts. Letters are ASCII; digits are the decimal digits of any script.
enum CharacterClass : int {
    ALPHA = 0,
    ALPHANUMERIC = 1,
    NUMERIC = 2,
};

// Tests whether a string fits a rule, and says why not. A copyable value; const operations are thread-safe.
//
//     StringMatch::Flexible(NUMERIC, "123456").Test(id);
class StringMatch : public Serialisable<StringMatch, SERIALISABLE_TYPE_STRING_MATCH, 1> {
public:
    struct Fields {
        StringMatchType match_type = STRING_MATCH_ANY;
        std::variant<std::string, CharacterClass> match_value = {};  // a class exactly when the type is flexible
        std::optional<int64_t> min_chars = {};
        std::optional<int64_t> max_chars = {};
        std::string example_string = "example string";

        bool operator==(const Fields&) const = default;
    };

    StringMatch() = default;  // accepts any string
    explicit StringMatch(Fields fields);

    static StringMatch Fixed(std::string text);  // the text is also the example
    static StringMatch Flexible(CharacterClass character_class, std::string example = "example string");
    static StringMatch Pattern(std::string regex, std::string example = "example string");

    // Throws StringMatchException with the reason. A regex is searched for; it need not match the whole string.
    void Test(std::string_view text) const;
    // The same, but the reason has `name` in place of the quoted string, which may be a password.
    void TestSecret(std::string_view text, std::string_view name) const;
    bool Matches(std::string_view text) const;

    std::string ToString() const;
    const Fields& ToTuple() const { return fields_; }
    void SetMinChars(std::optional<int64_t> count) { fields_.min_chars = count; }
    void SetMaxChars(std::optional<int64_t> count) { fields_.max_chars = count; }

    bool operator==(const StringMatch& other) const { return fields_ == other.fields_; }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    enum class Failure { NONE, TOO_SHORT, TOO_LONG, NO_MATCH, BAD_REGEX };

    Failure Check(std::string_view text, std::string& regex_error) const;
    std::string Explain(Failure failure, std::string_view subject, std::string_view regex_error) const;

    Fields fields_;
    std::optional<Regex> regex_;  // empty unless the type is regex and the pattern compiles
    std::string compile_error_;
};

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::StringMatch> : tarvel::StoredByValue<tarvel::client::StringMatch> {};
