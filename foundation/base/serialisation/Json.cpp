#include "foundation/base/serialisation/Json.h"

#include <charconv>
#include <cmath>

#include <boost/json/basic_parser_impl.hpp>
#include <fmt/format.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include "foundation/base/serialisation/WebJson.h"
#include "foundation/base/text/UndecodableBytes.h"

namespace tarvel {

namespace {

// Stands before the digits of an integer beyond 64 bits (WebJson.h). This byte never occurs in UTF-8.
constexpr char LONG_INTEGER_MARKER = '\xff';
enum class LongIntegers { AS_FLOATS, MARKED };

// Builds the value while the parser walks the text. Numbers are kept as text and converted here, since the library's
// own conversion of floats may miss the nearest one.
class ValueBuilder {
public:
    static constexpr size_t max_object_size = std::numeric_limits<size_t>::max() / 64;
    static constexpr size_t max_array_size = max_object_size;
    static constexpr size_t max_key_size = max_object_size;
    static constexpr size_t max_string_size = max_object_size;

    using error_code = boost::system::error_code;
    using string_view = boost::json::string_view;

    ValueBuilder(size_t max_values, LongIntegers long_integers)
        : values_left_(max_values), long_integers_(long_integers) {}

    bool on_document_begin(error_code&) {
        stack_.reset();
        return true;
    }
    bool on_document_end(error_code&) { return true; }
    bool on_object_begin(error_code&) { return true; }
    bool on_object_end(size_t count, error_code& error) {
        stack_.push_object(count);
        return Count(error);
    }
    bool on_array_begin(error_code&) { return true; }
    bool on_array_end(size_t count, error_code& error) {
        stack_.push_array(count);
        return Count(error);
    }
    bool on_key_part(string_view text, size_t, error_code&) {
        stack_.push_chars(text);
        return true;
    }
    bool on_key(string_view text, size_t, error_code&) {
        stack_.push_key(text);
        return true;
    }
    bool on_string_part(string_view text, size_t, error_code&) {
        stack_.push_chars(text);
        return true;
    }
    bool on_string(string_view text, size_t, error_code& error) {
        stack_.push_string(text);
        return Count(error);
    }
    bool on_number_part(string_view text, error_code&) {
        number_.append(text.data(), text.size());
        return true;
    }
    bool on_int64(int64_t value, string_view, error_code& error) {
        number_.clear();
        stack_.push_int64(value);
        return Count(error);
    }
    bool on_uint64(uint64_t value, string_view, error_code& error) {
        number_.clear();
        stack_.push_uint64(value);
        return Count(error);
    }
    bool on_double(double rough, string_view text, error_code& error) {
        std::string_view whole(text.data(), text.size());
        if (!number_.empty()) {
            number_.append(whole);
            whole = number_;
        }
        if (long_integers_ == LongIntegers::MARKED && whole.find_first_of(".eE") == std::string_view::npos) {
            stack_.push_string(LONG_INTEGER_MARKER + std::string(whole));
            number_.clear();
            return Count(error);
        }
        double exact = rough;
        std::from_chars(whole.data(), whole.data() + whole.size(), exact);
        number_.clear();
        if (!std::isfinite(exact)) {
            error = boost::json::error::exponent_overflow;
            return false;
        }
        stack_.push_double(exact);
        return Count(error);
    }
    bool on_bool(bool value, error_code& error) {
        stack_.push_bool(value);
        return Count(error);
    }
    bool on_null(error_code& error) {
        stack_.push_null();
        return Count(error);
    }
    bool on_comment_part(string_view, error_code&) { return true; }
    bool on_comment(string_view, error_code&) { return true; }

    JsonValue Release() { return stack_.release(); }

private:
    bool Count(error_code& error) {
        if (values_left_ > 0) {
            --values_left_;
            return true;
        }
        error = boost::json::error::array_too_large;
        return false;
    }

    boost::json::value_stack stack_;
    std::string number_;
    size_t values_left_;
    LongIntegers long_integers_;
};

JsonValue TryParse(std::string_view text, const JsonLimits& limits, LongIntegers long_integers,
                   boost::system::error_code& error) {
    boost::json::parse_options options;
    options.max_depth = limits.max_depth;
    boost::json::basic_parser<ValueBuilder> parser(options, limits.max_values, long_integers);
    error.clear();
    size_t read = parser.write_some(false, text.data(), text.size(), error);
    if (!error && read < text.size()) error = boost::json::error::extra_data;
    return error ? JsonValue() : parser.handler().Release();
}

// The text with every escaped half of a surrogate pair as U+FFFD, or as the character that stands for an undecodable
// byte; nothing when there is none.
std::optional<std::string> ReplaceHalfPairs(std::string_view text) {
    // The unit of the escape at a place; 0 when there is none.
    auto unit_at = [&](size_t i) {
        unsigned unit = 0;
        if (i + 6 <= text.size() && text[i] == '\\' && text[i + 1] == 'u') {
            std::from_chars(text.data() + i + 2, text.data() + i + 6, unit, 16);
        }
        return unit;
    };
    std::string result;
    size_t copied = 0;
    for (size_t i = text.find('\\'); i < text.size(); i = text.find('\\', i)) {
        unsigned unit = unit_at(i);
        if (unit < 0xd800 || unit > 0xdfff) {
            i += 2;
        } else if (unsigned next = unit_at(i + 6); unit < 0xdc00 && next >= 0xdc00 && next <= 0xdfff) {
            i += 12;
        } else {
            result += text.substr(copied, i - copied);
            bool is_byte = unit >= 0xdc80 && unit <= 0xdcff;
            result += is_byte ? EscapeUndecodableBytes(std::string(1, static_cast<char>(unit))) : "\\ufffd";
            copied = i += 6;
        }
    }
    if (copied == 0) return std::nullopt;
    return result.append(text.substr(copied));
}

class Writer {
public:
    explicit Writer(LongIntegers long_integers) : long_integers_(long_integers) {}

    std::string Write(const JsonValue& value) {
        out_.reserve(EstimateSize(value));
        Add(value);
        return std::move(out_);
    }

private:
    // Growing step by step would cost more than all else for large objects.
    size_t EstimateSize(const JsonValue& value) {
        size_t size = 24;
        if (value.is_string()) {
            size = value.get_string().size() + 4;
        } else if (value.is_array() || value.is_object()) {
            Enter();
            if (value.is_array()) {
                for (const JsonValue& element : value.get_array()) size += EstimateSize(element);
            } else {
                for (const auto& member : value.get_object())
                    size += member.key().size() + 4 + EstimateSize(member.value());
            }
            --depth_;
        }
        return size;
    }

    void Add(const JsonValue& value) {
        switch (value.kind()) {
            case boost::json::kind::null:
                out_ += "null";
                break;
            case boost::json::kind::bool_:
                out_ += value.get_bool() ? "true" : "false";
                break;
            case boost::json::kind::int64:
                AddInteger(value.get_int64());
                break;
            case boost::json::kind::uint64:
                AddInteger(value.get_uint64());
                break;
            case boost::json::kind::double_:
                AddFloat(value.get_double());
                break;
            case boost::json::kind::string:
                if (long_integers_ == LongIntegers::MARKED && IsLongInteger(value)) {
                    out_ += AsText(value).substr(1);
                    break;
                }
                AddText({value.get_string().data(), value.get_string().size()});
                break;
            case boost::json::kind::array: {
                Enter();
                out_ += '[';
                bool first = true;
                for (const JsonValue& element : value.get_array()) {
                    if (!first) out_ += ", ";
                    first = false;
                    Add(element);
                }
                out_ += ']';
                --depth_;
                break;
            }
            case boost::json::kind::object: {
                Enter();
                out_ += '{';
                bool first = true;
                for (const auto& member : value.get_object()) {
                    if (!first) out_ += ", ";
                    first = false;
                    AddText({member.key().data(), member.key().size()});
                    out_ += ": ";
                    Add(member.value());
                }
                out_ += '}';
                --depth_;
                break;
            }
        }
    }

    void Enter() {
        if (++depth_ > MAX_JSON_DEPTH) throw SerialisationException("The data is nested too deeply to be stored!");
    }

    template <class T>
    void AddInteger(T value) {
        char buffer[24];
        out_.append(buffer, std::to_chars(buffer, buffer + sizeof(buffer), value).ptr);
    }

    void AddFloat(double value) {
        if (!std::isfinite(value)) throw SerialisationException("A number without a finite value cannot be stored!");
        // Shortest digits that read back the same; plain notation from 1e-4 up to below 1e16, as "1.0".
        char buffer[32];
        double size = std::fabs(value);
        bool plain = size == 0 || (size >= 1e-4 && size < 1e16);
        auto end = std::to_chars(buffer, buffer + sizeof(buffer), value,
                                 plain ? std::chars_format::fixed : std::chars_format::scientific)
                       .ptr;
        std::string_view digits(buffer, static_cast<size_t>(end - buffer));
        out_ += digits;
        if (plain && digits.find('.') == std::string_view::npos) out_ += ".0";
    }

    void AddText(std::string_view text) {
        out_ += '"';
        size_t i = 0;
        while (i < text.size()) {
            size_t run = i;
            while (run < text.size() && IsPlain(text[run])) ++run;
            out_.append(text, i, run - i);
            i = run;
            if (i < text.size()) i = AddSpecial(text, i);
        }
        out_ += '"';
    }

    static bool IsPlain(char c) { return c >= 0x20 && c <= 0x7f && c != '"' && c != '\\'; }

    size_t AddSpecial(std::string_view text, size_t i) {
        UChar32 code = 0;
        U8_NEXT(text.data(), i, text.size(), code);
        switch (code) {
            case '"':
                out_ += "\\\"";
                break;
            case '\\':
                out_ += "\\\\";
                break;
            case '\n':
                out_ += "\\n";
                break;
            case '\r':
                out_ += "\\r";
                break;
            case '\t':
                out_ += "\\t";
                break;
            case '\b':
                out_ += "\\b";
                break;
            case '\f':
                out_ += "\\f";
                break;
            default:
                if (code < 0) {
                    AddEscape(0xfffd);  // not UTF-8: never let it damage the whole object
                } else if (StandsForUndecodableByte(code)) {
                    AddEscape(static_cast<uint32_t>(0xdc00 + code - UNDECODABLE_BYTE_BASE));
                } else if (code > 0xffff) {
                    AddEscape(U16_LEAD(code));
                    AddEscape(U16_TRAIL(code));
                } else {
                    AddEscape(static_cast<uint32_t>(code));
                }
        }
        return i;
    }

    void AddEscape(uint32_t unit) {
        constexpr char DIGITS[] = "0123456789abcdef";
        out_ += "\\u";
        for (int shift = 12; shift >= 0; shift -= 4) out_ += DIGITS[(unit >> shift) & 15];
    }

    LongIntegers long_integers_;
    std::string out_;
    size_t depth_ = 0;
};

JsonValue Parse(std::string_view text, const JsonLimits& limits, LongIntegers long_integers) {
    if (text.size() > limits.max_size) throw SerialisationException("A JSON text is too large!");
    boost::system::error_code error;
    JsonValue value = TryParse(text, limits, long_integers, error);
    if (error) {
        if (auto mended = ReplaceHalfPairs(text)) value = TryParse(*mended, limits, long_integers, error);
    }
    if (error) throw SerialisationException(fmt::format("Could not read JSON: {}!", error.message()));
    return value;
}

}  // namespace

JsonValue ParseJson(std::string_view text, const JsonLimits& limits) {
    return Parse(text, limits, LongIntegers::AS_FLOATS);
}

std::string DumpJson(const JsonValue& value) {
    return Writer(LongIntegers::AS_FLOATS).Write(value);
}

JsonValue ParseWebJson(std::string_view text) {
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    return Parse(text, {.max_values = 10'000'000}, LongIntegers::MARKED);
}

std::string DumpWebJson(const JsonValue& value) {
    return Writer(LongIntegers::MARKED).Write(value);
}

bool IsLongInteger(const JsonValue& value) {
    return value.is_string() && AsText(value).starts_with(LONG_INTEGER_MARKER);
}

void ThrowWrongJsonKind(const char* wanted, const JsonValue& value, std::source_location where) {
    std::string kind(boost::json::to_string(value.kind()));
    throw SerialisationException(fmt::format("Expected {}, but the data holds another value ({})!", wanted, kind),
                                 where);
}

const JsonList& AsList(const JsonValue& value) {
    if (!value.is_array()) ThrowWrongJsonKind("a list", value);
    return value.get_array();
}

const JsonMap& AsMap(const JsonValue& value) {
    if (!value.is_object()) ThrowWrongJsonKind("a map", value);
    return value.get_object();
}

std::string_view AsText(const JsonValue& value) {
    if (!value.is_string()) ThrowWrongJsonKind("a text", value);
    return {value.get_string().data(), value.get_string().size()};
}

const JsonValue& At(const JsonValue& list, size_t index) {
    const JsonList& elements = AsList(list);
    if (index >= elements.size()) throw SerialisationException("A list is too short!");
    return elements[index];
}

const JsonValue& At(const JsonValue& map, std::string_view key) {
    const JsonValue* value = AsMap(map).if_contains(key);
    if (!value) throw SerialisationException(fmt::format("A map lacks the key \"{}\"!", key));
    return *value;
}

}  // namespace tarvel
