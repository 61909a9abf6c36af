#include "client/downloader/parsing/StringMatch.h"

#include <fmt/format.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

bool IsOfClass(std::string_view text, CharacterClass character_class) {
    for (size_t i = 0; i < text.size();) {
        UChar32 c = 0;
        U8_NEXT(text.data(), i, text.size(), c);
        const bool is_letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
        if (is_letter ? character_class == NUMERIC : character_class == ALPHA || !u_isdigit(c)) return false;
    }
    return !text.empty();
}

}  // namespace

StringMatch::StringMatch(Fields fields) : fields_(std::move(fields)) {
    if ((fields_.match_type == STRING_MATCH_FLEXIBLE) != std::holds_alternative<CharacterClass>(fields_.match_value)) {
        throw SerialisationException("The value of a string match does not fit its type!");
    }
    if (fields_.match_type != STRING_MATCH_REGEX) return;
    try {
        regex_.emplace(std::get<std::string>(fields_.match_value));
    } catch (const RegexException& error) {
        compile_error_ = error.what();
    }
}

StringMatch StringMatch::Fixed(std::string text) {
    return StringMatch({.match_type = STRING_MATCH_FIXED, .match_value = text, .example_string = text});
}

StringMatch StringMatch::Flexible(CharacterClass character_class, std::string example) {
    return StringMatch(
        {.match_type = STRING_MATCH_FLEXIBLE, .match_value = character_class, .example_string = std::move(example)});
}

StringMatch StringMatch::Pattern(std::string regex, std::string example) {
    return StringMatch(
        {.match_type = STRING_MATCH_REGEX, .match_value = std::move(regex), .example_string = std::move(example)});
}

void StringMatch::Test(std::string_view text) const {
    std::string regex_error;
    if (Failure failure = Check(text, regex_error); failure != Failure::NONE) {
        throw StringMatchException(Explain(failure, fmt::format("\"{}\"", text), regex_error));
    }
}

void StringMatch::TestSecret(std::string_view text, std::string_view name) const {
    std::string regex_error;
    if (Failure failure = Check(text, regex_error); failure != Failure::NONE) {
        throw StringMatchException(Explain(failure, name, regex_error));
    }
}

bool StringMatch::Matches(std::string_view text) const {
    std::string regex_error;
    return Check(text, regex_error) == Failure::NONE;
}

StringMatch::Failure StringMatch::Check(std::string_view text, std::string& regex_error) const {
    if (fields_.min_chars || fields_.max_chars) {
        const auto length = static_cast<int64_t>(CountCodePoints(text));
        if (fields_.min_chars && length < *fields_.min_chars) return Failure::TOO_SHORT;
        if (fields_.max_chars && length > *fields_.max_chars) return Failure::TOO_LONG;
    }

    bool fits = true;
    if (fields_.match_type == STRING_MATCH_FIXED) {
        fits = text == std::get<std::string>(fields_.match_value);
    } else if (fields_.match_type == STRING_MATCH_FLEXIBLE) {
        fits = IsOfClass(text, std::get<CharacterClass>(fields_.match_value));
    } else if (fields_.match_type == STRING_MATCH_REGEX) {
        if (!regex_) {
            regex_error = compile_error_;
            return Failure::BAD_REGEX;
        }
        try {
            fits = regex_->IsIn(text);
        } catch (const RegexException& error) {
            regex_error = error.what();
            return Failure::BAD_REGEX;
        }
    }
    return fits ? Failure::NONE : Failure::NO_MATCH;
}

std::string StringMatch::Explain(Failure failure, std::string_view subject, std::string_view regex_error) const {
    if (failure == Failure::BAD_REGEX) return fmt::format("That regex did not work! {}", regex_error);
    if (failure == Failure::TOO_SHORT) {
        return fmt::format("{} had fewer than {} characters", subject, ToHumanInt(*fields_.min_chars));
    }
    if (failure == Failure::TOO_LONG) {
        return fmt::format("{} had more than {} characters", subject, ToHumanInt(*fields_.max_chars));
    }
    if (const auto* character_class = std::get_if<CharacterClass>(&fields_.match_value)) {
        constexpr const char* NAMES[] = {"alpha", "alphanumeric", "numeric"};
        return fmt::format("{} had non-{} characters", subject, NAMES[*character_class]);
    }
    return fmt::format("{} did not {} \"{}\"", subject,
                       fields_.match_type == STRING_MATCH_FIXED ? "exactly match" : "match",
                       std::get<std::string>(fields_.match_value));
}

std::string StringMatch::ToString() const {
    const auto& [type, value, min_chars, max_chars, example] = fields_;
    if (type == STRING_MATCH_FIXED) return std::get<std::string>(value);

    std::string length = "any number of";
    if (min_chars && max_chars) {
        length = fmt::format("between {} and {}", ToHumanInt(*min_chars), ToHumanInt(*max_chars));
    } else if (min_chars) {
        length = fmt::format("at least {}", ToHumanInt(*min_chars));
    } else if (max_chars) {
        length = fmt::format("at most {}", ToHumanInt(*max_chars));
    }

    if (type == STRING_MATCH_FLEXIBLE) {
        constexpr const char* NAMES[] = {"alphabetical", "alphanumeric", "numeric"};
        return fmt::format("{} {} characters, such as \"{}\"", length, NAMES[std::get<CharacterClass>(value)], example);
    }
    if (type == STRING_MATCH_REGEX) {
        return fmt::format("{} characters, matching regex \"{}\", such as \"{}\"", length, std::get<std::string>(value),
                           example);
    }
    return fmt::format("{} characters", length);
}

JsonValue StringMatch::GetSerialisableInfo() const {
    JsonValue value = std::visit([](const auto& held) { return ToJson(held); }, fields_.match_value);
    return ToJsonList(fields_.match_type, value, fields_.min_chars, fields_.max_chars, fields_.example_string);
}

void StringMatch::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    Fields fields;
    JsonValue value;
    ReadJsonList(info, fields.match_type, value, fields.min_chars, fields.max_chars, fields.example_string);
    if (fields.match_type < STRING_MATCH_FIXED || fields.match_type > STRING_MATCH_ANY) {
        throw SerialisationException("A string match is of an unknown type!");
    }
    if (fields.match_type == STRING_MATCH_FLEXIBLE) {
        const auto character_class = FromJson<CharacterClass>(value);
        if (character_class < ALPHA || character_class > NUMERIC) {
            throw SerialisationException("A string match names an unknown class of characters!");
        }
        fields.match_value = character_class;
    } else if (fields.match_type != STRING_MATCH_ANY || value.is_string()) {
        fields.match_value = FromJson<std::string>(value);
    }
    *this = StringMatch(std::move(fields));
}

}  // namespace tarvel::client
