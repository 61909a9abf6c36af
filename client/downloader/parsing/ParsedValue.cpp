#include "client/downloader/parsing/ParsedValue.h"

#include <fmt/format.h>

#include "foundation/base/text/Text.h"

namespace tarvel::client {

std::string MakeParsedTextPretty(const ParsedValue& value) {
    const auto* text = std::get_if<std::string>(&value);
    return text ? *text : QuoteParsedValue(value);
}

std::string QuoteParsedValue(const ParsedValue& value) {
    const bool is_bytes = std::holds_alternative<Bytes>(value);
    const std::string& content = is_bytes ? std::get<Bytes>(value).str() : std::get<std::string>(value);
    const char quote = HasText(content, "'") && !HasText(content, "\"") ? '"' : '\'';

    std::string result = is_bytes ? "b" : "";
    result += quote;
    for (char c : content) {
        const auto byte = static_cast<unsigned char>(c);
        if (c == quote || c == '\\') {
            result += {'\\', c};
        } else if (c == '\n') {
            result += "\\n";
        } else if (c == '\r') {
            result += "\\r";
        } else if (c == '\t') {
            result += "\\t";
        } else if (byte < 0x20 || byte == 0x7f || (is_bytes && byte > 0x7f)) {
            result += fmt::format("\\x{:02x}", byte);
        } else {
            result += c;
        }
    }
    return result += quote;
}

}  // namespace tarvel::client
