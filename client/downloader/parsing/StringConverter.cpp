#include "client/downloader/parsing/StringConverter.h"

#include <algorithm>

#include <fmt/format.h>
#include <openssl/evp.h>

#include "client/downloader/parsing/DateDecoder.h"
#include "client/downloader/parsing/DecimalInteger.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// A page converter fails on a whole page, which does not belong in an error message.
constexpr size_t MAX_QUOTED_LENGTH = 1024;

const std::string& GetContent(const ParsedValue& value) {
    const auto* bytes = std::get_if<Bytes>(&value);
    return bytes ? bytes->str() : std::get<std::string>(value);
}

ParsedValue OfSameKind(const ParsedValue& value, std::string_view content) {
    if (std::holds_alternative<Bytes>(value)) return Bytes(std::string(content));
    return std::string(content);
}

const std::string& RequireText(const ParsedValue& value) {
    if (std::holds_alternative<Bytes>(value)) throw ParseException("this step needs text, not bytes");
    return std::get<std::string>(value);
}

// Splits a value after `count` characters or bytes, counted from the end when `from_end` is set. A negative count
// counts from the other end.
std::pair<ParsedValue, ParsedValue> Split(const ParsedValue& value, int64_t count, bool from_end) {
    const std::string_view content = GetContent(value);
    const bool is_text = std::holds_alternative<std::string>(value);
    const auto length = static_cast<int64_t>(is_text ? CountCodePoints(content) : content.size());
    count = std::clamp(count, -length, length);
    const auto position = static_cast<size_t>(from_end != (count < 0) ? length - std::abs(count) : std::abs(count));
    const size_t offset = is_text ? CutToCodePoints(content, position).size() : position;
    return {OfSameKind(value, content.substr(0, offset)), OfSameKind(value, content.substr(offset))};
}

ParsedValue Reverse(const ParsedValue& value) {
    std::string content = GetContent(value);
    if (std::holds_alternative<std::string>(value)) {
        // Each multi-byte character is reversed twice, which leaves it intact.
        for (auto first = content.begin(); first != content.end();) {
            auto last = std::find_if(first + 1, content.end(), [](char c) { return (c & 0xC0) != 0x80; });
            std::reverse(first, last);
            first = last;
        }
    }
    std::ranges::reverse(content);
    return OfSameKind(value, content);
}

std::string EncodeBase64(const Bytes& bytes) {
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
    text.resize(static_cast<size_t>(
        EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), bytes.udata(), static_cast<int>(bytes.size()))));
    return text;
}

// White space is skipped and the padding is optional.
Bytes DecodeBase64(std::string_view text) {
    constexpr std::string_view DIGITS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
    std::string bytes;
    unsigned buffer = 0;
    int num_bits = 0;
    bool padded = false;
    for (char c : text) {
        if (c == ' ' || (c >= '\t' && c <= '\r')) continue;
        if (c == '=') {
            padded = true;
            continue;
        }
        const size_t digit = DIGITS.find(c);
        if (digit == std::string_view::npos || padded) throw ParseException("that is not base64");
        buffer = buffer << 6 | static_cast<unsigned>(digit);
        num_bits += 6;
        if (num_bits >= 8) {
            num_bits -= 8;
            bytes += static_cast<char>(buffer >> num_bits);
        }
    }
    if (num_bits == 6) throw ParseException("that base64 is cut short");
    return Bytes(std::move(bytes));
}

bool IsHex(const std::string& encoding) {
    if (encoding != "hex" && encoding != "base64") throw ParseException("unknown encoding");
    return encoding == "hex";
}

JsonValue WriteTransformation(const StringTransformation& step) {
    struct {
        JsonValue operator()(std::monostate) const { return nullptr; }
        JsonValue operator()(int64_t number) const { return number; }
        JsonValue operator()(const std::string& text) const { return ToJson(text); }
        JsonValue operator()(const RegexSubstitution& data) const { return ToJsonList(data.pattern, data.replacement); }
        JsonValue operator()(const DateDecoding& data) const {
            return ToJsonList(data.phrase, data.timezone, data.offset);
        }
        JsonValue operator()(const StringTransformation::Unknown& data) const { return data.stored; }
    } write;
    return ToJsonList(step.type, std::visit(write, step.data));
}

StringTransformation ReadTransformation(const JsonValue& stored) {
    const auto [type, data] = FromJson<std::pair<StringTransformationType, JsonValue>>(stored);
    switch (type) {
        case STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING:
        case STRING_TRANSFORMATION_REMOVE_TEXT_FROM_END:
        case STRING_TRANSFORMATION_CLIP_TEXT_FROM_BEGINNING:
        case STRING_TRANSFORMATION_CLIP_TEXT_FROM_END:
        case STRING_TRANSFORMATION_INTEGER_ADDITION:
            return {type, FromJson<int64_t>(data)};
        case STRING_TRANSFORMATION_PREPEND_TEXT:
        case STRING_TRANSFORMATION_APPEND_TEXT:
        case STRING_TRANSFORMATION_ENCODE:
        case STRING_TRANSFORMATION_DECODE:
            return {type, FromJson<std::string>(data)};
        case STRING_TRANSFORMATION_REVERSE:
            return {type};
        case STRING_TRANSFORMATION_REGEX_SUB: {
            RegexSubstitution substitution;
            ReadJsonList(data, substitution.pattern, substitution.replacement);
            return {type, substitution};
        }
        case STRING_TRANSFORMATION_DATE_DECODE: {
            DateDecoding decoding;
            std::optional<int64_t> offset;
            ReadJsonList(data, decoding.phrase, decoding.timezone, offset);
            decoding.offset = offset.value_or(0);
            return {type, decoding};
        }
    }
    return {type, StringTransformation::Unknown{data}};
}

}  // namespace

StringConverter::StringConverter(std::vector<StringTransformation> transformations, std::string example_string)
    : transformations_(std::move(transformations)),
      regexes_(transformations_.size()),
      example_string_(std::move(example_string)) {
    for (size_t i = 0; i < transformations_.size(); ++i) {
        const auto* substitution = std::get_if<RegexSubstitution>(&transformations_[i].data);
        try {
            if (substitution) regexes_[i].emplace(substitution->pattern);
        } catch (const RegexException&) {
            // ApplyStep compiles it again and reports the error.
        }
    }
}

ParsedValue StringConverter::Convert(ParsedValue value, std::optional<size_t> max_steps) const {
    const size_t num_steps = std::min(transformations_.size(), max_steps.value_or(transformations_.size()));
    for (size_t i = 0; i < num_steps; ++i) {
        try {
            ParsedValue result = ApplyStep(i, value);
            if (GetContent(result).size() > MAX_PARSED_SIZE) throw ParseException("the result is too large");
            value = std::move(result);
        } catch (const TarvelException& error) {
            const ParsedValue sample = Split(value, MAX_QUOTED_LENGTH, false).first;
            throw StringConvertException(fmt::format("ERROR: Could not apply \"{}\" to string {}:{}",
                                                     TransformationToString(transformations_[i]),
                                                     QuoteParsedValue(sample), error.what()));
        }
    }
    return value;
}

std::string StringConverter::ConvertToText(ParsedValue value) const {
    ParsedValue result = Convert(std::move(value));
    if (auto* text = std::get_if<std::string>(&result)) return std::move(*text);
    if (!IsValidUTF8(GetContent(result))) throw StringConvertException("ERROR: The conversion gave bytes, not text!");
    return GetContent(result);
}

ParsedValue StringConverter::ApplyStep(size_t index, const ParsedValue& value) const {
    const auto& [type, data] = transformations_[index];
    switch (type) {
        case STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING:
            return Split(value, std::get<int64_t>(data), false).second;
        case STRING_TRANSFORMATION_REMOVE_TEXT_FROM_END:
            return Split(value, std::get<int64_t>(data), true).first;
        case STRING_TRANSFORMATION_CLIP_TEXT_FROM_BEGINNING:
            return Split(value, std::get<int64_t>(data), false).first;
        case STRING_TRANSFORMATION_CLIP_TEXT_FROM_END:
            return Split(value, std::get<int64_t>(data), true).second;
        case STRING_TRANSFORMATION_PREPEND_TEXT:
            return std::get<std::string>(data) + RequireText(value);
        case STRING_TRANSFORMATION_APPEND_TEXT:
            return RequireText(value) + std::get<std::string>(data);
        case STRING_TRANSFORMATION_ENCODE: {
            const Bytes bytes(GetContent(value));
            return IsHex(std::get<std::string>(data)) ? bytes.ToHex() : EncodeBase64(bytes);
        }
        case STRING_TRANSFORMATION_DECODE: {
            const std::string& text = RequireText(value);
            return IsHex(std::get<std::string>(data)) ? Bytes::FromHex(text) : DecodeBase64(text);
        }
        case STRING_TRANSFORMATION_REVERSE:
            return Reverse(value);
        case STRING_TRANSFORMATION_REGEX_SUB: {
            const auto& [pattern, replacement] = std::get<RegexSubstitution>(data);
            return (regexes_[index] ? *regexes_[index] : Regex(pattern)).ReplaceAll(RequireText(value), replacement);
        }
        case STRING_TRANSFORMATION_DATE_DECODE: {
            const auto& [phrase, timezone, offset] = std::get<DateDecoding>(data);
            return std::to_string(DecodeDate(RequireText(value), phrase, timezone, offset));
        }
        case STRING_TRANSFORMATION_INTEGER_ADDITION: {
            auto sum = AddToDecimalInteger(GetContent(value), std::get<int64_t>(data));
            if (!sum) throw ParseException("that is not an integer");
            return *sum;
        }
    }
    throw ParseException("this version does not know that step");
}

std::vector<std::string> StringConverter::GetTransformationStrings() const {
    std::vector<std::string> strings;
    for (const StringTransformation& step : transformations_) strings.push_back(TransformationToString(step));
    return strings;
}

std::string StringConverter::TransformationToString(const StringTransformation& transformation) {
    const auto& data = transformation.data;
    auto describe_cut = [&data](std::string_view action) {
        return fmt::format("{} {} characters", action, ToHumanInt(std::get<int64_t>(data)));
    };
    switch (transformation.type) {
        case STRING_TRANSFORMATION_REMOVE_TEXT_FROM_BEGINNING:
            return describe_cut("remove the first");
        case STRING_TRANSFORMATION_REMOVE_TEXT_FROM_END:
            return describe_cut("remove the last");
        case STRING_TRANSFORMATION_CLIP_TEXT_FROM_BEGINNING:
            return describe_cut("take the first");
        case STRING_TRANSFORMATION_CLIP_TEXT_FROM_END:
            return describe_cut("take the last");
        case STRING_TRANSFORMATION_PREPEND_TEXT:
            return fmt::format("prepend with \"{}\"", std::get<std::string>(data));
        case STRING_TRANSFORMATION_APPEND_TEXT:
            return fmt::format("append with \"{}\"", std::get<std::string>(data));
        case STRING_TRANSFORMATION_ENCODE:
            return fmt::format("encode to {}", std::get<std::string>(data));
        case STRING_TRANSFORMATION_DECODE:
            return fmt::format("decode from {}", std::get<std::string>(data));
        case STRING_TRANSFORMATION_REVERSE:
            return "reverse text";
        case STRING_TRANSFORMATION_REGEX_SUB: {
            const auto& [pattern, replacement] = std::get<RegexSubstitution>(data);
            return fmt::format("regex substitution: ({}, {})", QuoteParsedValue(pattern),
                               QuoteParsedValue(replacement));
        }
        case STRING_TRANSFORMATION_DATE_DECODE: {
            const auto& [phrase, timezone, offset] = std::get<DateDecoding>(data);
            return fmt::format("date decode: ({}, {}, {})", QuoteParsedValue(phrase), static_cast<int>(timezone),
                               offset);
        }
        case STRING_TRANSFORMATION_INTEGER_ADDITION:
            return fmt::format("integer addition: add {}", std::get<int64_t>(data));
    }
    return "unknown transformation";
}

JsonValue StringConverter::GetSerialisableInfo() const {
    std::vector<JsonValue> steps;
    for (const StringTransformation& step : transformations_) steps.push_back(WriteTransformation(step));
    return ToJsonList(steps, example_string_);
}

void StringConverter::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    auto [stored_steps, example] = FromJson<std::pair<JsonValue, std::string>>(info);
    std::vector<StringTransformation> steps;
    try {
        for (const JsonValue& stored : AsList(stored_steps)) steps.push_back(ReadTransformation(stored));
    } catch (const SerialisationException&) {
        // One damaged step must not cost the user the manager that holds this converter; the steps before it remain.
    }
    *this = StringConverter(std::move(steps), std::move(example));
}

}  // namespace tarvel::client
