#include "foundation/network/http/RequestArguments.h"

#include <algorithm>
#include <charconv>

#include <fmt/format.h>

#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Text.h"

namespace tarvel {

namespace {

// "+" is a blank in a query, except as an escape.
std::string DecodeQueryText(std::string_view text) {
    std::string blanks(text);
    std::ranges::replace(blanks, '+', ' ');
    return PercentDecode(blanks);
}

int64_t ReadInteger(std::string_view text) {
    text = Trim(text);
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    int64_t value = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size()) throw SerialisationException("Not an integer!");
    return value;
}

// Some callers escape JSON twice.
JsonValue ReadJson(const std::string& text) {
    try {
        return ParseJson(text);
    } catch (const SerialisationException&) {
        return ParseJson(PercentDecode(text));
    }
}

JsonValue ReadParameter(const std::string& text, ParameterType type) {
    switch (type) {
        case ParameterType::INTEGER:
            return ReadInteger(text);
        case ParameterType::BYTES:
            return ToJson(Bytes::FromHex(text));
        case ParameterType::STRING:
            return ToJson(text);
        case ParameterType::JSON:
            return ReadJson(text);
        case ParameterType::JSON_BYTE_LIST:
            return ToJson(FromJson<std::vector<Bytes>>(ReadJson(text)));
    }
    throw SerialisationException("There is no such type of parameter!");
}

const char* GetFormat(ParameterType type) {
    switch (type) {
        case ParameterType::INTEGER:
            return "an integer";
        case ParameterType::BYTES:
            return "a hex string";
        case ParameterType::STRING:
            return "a percent-encdode string";
        case ParameterType::JSON:
            return "a json-encoded string";
        case ParameterType::JSON_BYTE_LIST:
            return "a json-encoded hex strings";
    }
    return "anything";
}

}  // namespace

void ParsedRequestArguments::ThrowMissing(const char* opening, std::string_view name) {
    throw BadRequestException(fmt::format("{}{}\" was missing!", opening, name));
}

void ParsedRequestArguments::ThrowWrongType(std::string_view name, const char* label) {
    throw BadRequestException(fmt::format("The parameter \"{}\" was not the expected type: {}!", name, label));
}

ParsedRequestArguments ParseRequestGETArgs(std::string_view query, const ParameterTypes& types) {
    ParsedRequestArguments arguments;
    std::set<std::string_view> seen;
    while (!query.empty()) {
        std::string_view part = query.substr(0, query.find('&'));
        query.remove_prefix(std::min(part.size() + 1, query.size()));
        size_t equals = std::min(part.find('='), part.size());

        auto type = types.find(DecodeQueryText(part.substr(0, equals)));
        if (type == types.end() || !seen.insert(type->first).second) continue;
        std::string text = DecodeQueryText(part.substr(std::min(equals + 1, part.size())));
        if (!IsValidUTF8(text)) continue;
        try {
            arguments.Set(type->first, ReadParameter(text, type->second));
        } catch (const SerialisationException&) {
            throw BadRequestException(fmt::format("I was expecting to parse '{}' as {}, but it failed.", type->first,
                                                  GetFormat(type->second)));
        }
    }
    return arguments;
}

}  // namespace tarvel
