#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "client/downloader/parsing/ParsedValue.h"
#include "client/downloader/parsing/StoredByValue.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/text/Regex.h"

namespace tarvel::client {

// Each comment names the step's data.
enum StringTransformationType : int {
    STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING = 0,  // int64_t
    STRING_TRANSFORMATION_REMOVE_TEXT_FROM_END = 1,        // int64_t
    STRING_TRANSFORMATION_PREPEND_TEXT = 2,                // std::string
    STRING_TRANSFORMATION_APPEND_TEXT = 3,                 // std::string
    STRING_TRANSFORMATION_ENCODE = 4,                      // "hex" or "base64"
    STRING_TRANSFORMATION_DECODE = 5,                      // "hex" or "base64"
    STRING_TRANSFORMATION_CLIP_TEXT_FROM_BEGINNING = 6,    // int64_t
    STRING_TRANSFORMATION_CLIP_TEXT_FROM_END = 7,          // int64_t
    STRING_TRANSFORMATION_REVERSE = 8,                     // none
    STRING_TRANSFORMATION_REGEX_SUB = 9,                   // RegexSubstitution
    STRING_TRANSFORMATION_DATE_DECODE = 10,                // DateDecoding
    STRING_TRANSFORMATION_INTEGER_ADDITION = 11,           // int64_t
};
inline constexpr TextLookup<StringTransformationType, 12> transformation_type_str_lookup{{{
    {STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING, "remove text from beginning of string"},
    {STRING_TRANSFORMATION_REMOVE_TEXT_FROM_END, "remove text from end of string"},
    {STRING_TRANSFORMATION_PREPEND_TEXT, "prepend text"},
    {STRING_TRANSFORMATION_APPEND_TEXT, "append text"},
    {STRING_TRANSFORMATION_ENCODE, "encode"},
    {STRING_TRANSFORMATION_DECODE, "decode"},
    {STRING_TRANSFORMATION_CLIP_TEXT_FROM_BEGINNING, "take the start of the string"},
    {STRING_TRANSFORMATION_CLIP_TEXT_FROM_END, "take the end of the string"},
    {STRING_TRANSFORMATION_REVERSE, "reverse text"},
    {STRING_TRANSFORMATION_REGEX_SUB, "regex substitution"},
    {STRING_TRANSFORMATION_DATE_DECODE, "date decode"},
    {STRING_TRANSFORMATION_INTEGER_ADDITION, "integer addition"},
}}};

struct RegexSubstitution {
    std::string pattern;
    std::string replacement;
    bool operator==(const RegexSubstitution&) const = default;
};

struct DateDecoding {
    std::string phrase;  // strptime directives
    Timezone timezone = TIMEZONE_GMT;
    int64_t offset = 0;  // seconds; used with TIMEZONE_OFFSET
    bool operator==(const DateDecoding&) const = default;
};

// One step of a StringConverter: {STRING_TRANSFORMATION_PREPEND_TEXT, "https:"}.
struct StringTransformation {
    // The data of a step type that this version does not know. It is kept so that saving does not lose it.
    struct Unknown {
        JsonValue stored;
        bool operator==(const Unknown&) const = default;
    };

    StringTransformationType type = STRING_TRANSFORMATION_REVERSE;
    std::variant<std::monostate, int64_t, std::string, RegexSubstitution, DateDecoding, Unknown> data = {};

    bool operator==(const StringTransformation&) const = default;
};

// Turns a string into another by a list of simple steps. A copyable value; const operations are thread-safe.
class StringConverter : public Serialisable<StringConverter, SERIALISABLE_TYPE_STRING_CONVERTER, 1> {
public:
    StringConverter() = default;
    explicit StringConverter(std::vector<StringTransformation> transformations,
                             std::string example_string = "example string");

    // Applies all steps, or the first `max_steps`. Throws StringConvertException when one fails.
    ParsedValue Convert(ParsedValue value, std::optional<size_t> max_steps = {}) const;
    // The same for callers that need text. Resulting bytes are read as UTF-8; it throws if they are not.
    std::string ConvertToText(ParsedValue value) const;

    bool MakesChanges() const { return !transformations_.empty(); }
    const std::vector<StringTransformation>& GetTransformations() const { return transformations_; }
    const std::string& GetExampleString() const { return example_string_; }
    void SetExampleString(std::string example) { example_string_ = std::move(example); }

    std::vector<std::string> GetTransformationStrings() const;
    static std::string TransformationToString(const StringTransformation& transformation);

    bool operator==(const StringConverter& other) const {
        return transformations_ == other.transformations_ && example_string_ == other.example_string_;
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;

private:
    ParsedValue ApplyStep(size_t index, const ParsedValue& value) const;

    std::vector<StringTransformation> transformations_;
    std::vector<std::optional<Regex>> regexes_;  // by step; set for substitutions whose pattern compiles
    std::string example_string_ = "example string";
};

}  // namespace tarvel::client

template <>
struct tarvel::JsonTraits<tarvel::client::StringConverter> : tarvel::StoredByValue<tarvel::client::StringConverter> {};
