#include "foundation/base/serialisation/Yaml.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <istream>
#include <limits>
#include <memory>
#include <streambuf>
#include <unordered_map>

#include <fmt/format.h>
#include <unicode/utf8.h>
#include <yaml-cpp/binary.h>
#include <yaml-cpp/eventhandler.h>
#include <yaml-cpp/exceptions.h>
#include <yaml-cpp/parser.h>

namespace tarvel {

namespace {

constexpr std::string_view STANDARD_TAG = "tag:yaml.org,2002:";
constexpr std::string_view TUPLE_TAG = "!tuple";
constexpr std::string_view BASE64_DIGITS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";

bool IsRecordName(std::string_view name) {
    return !name.empty() && std::all_of(name.begin(), name.end(), [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
    });
}

// Whole text or nothing.
template <class T, class... Base>
std::optional<T> ReadNumber(std::string_view text, Base... base) {
    T value{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base...);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

// What a text without quotes stands for.
YamlValue ReadPlain(const std::string& text) {
    for (const char* none : {"", "~", "null", "Null", "NULL"}) {
        if (text == none) return nullptr;
    }
    for (const char* yes : {"true", "True", "TRUE", "yes", "Yes", "YES", "on", "On", "ON"}) {
        if (text == yes) return true;
    }
    for (const char* no : {"false", "False", "FALSE", "no", "No", "NO", "off", "Off", "OFF"}) {
        if (text == no) return false;
    }

    bool negative = text[0] == '-';
    std::string_view digits = text;
    if (negative || text[0] == '+') digits.remove_prefix(1);
    for (const char* infinity : {".inf", ".Inf", ".INF"}) {
        if (digits == infinity) {
            return negative ? -std::numeric_limits<double>::infinity() : std::numeric_limits<double>::infinity();
        }
    }
    for (const char* nan : {".nan", ".NaN", ".NAN"}) {
        if (text == nan) return std::numeric_limits<double>::quiet_NaN();
    }

    bool is_number = !digits.empty() && ((digits[0] >= '0' && digits[0] <= '9') || digits[0] == '.');
    if (!is_number) return text;
    int base = 10;
    if (digits.starts_with("0x") || digits.starts_with("0b")) {
        base = digits[1] == 'x' ? 16 : 2;
        digits.remove_prefix(2);
        if (digits.starts_with('-')) return text;
    } else if (digits.size() > 1 && digits.find_first_not_of("01234567") == std::string_view::npos &&
               digits[0] == '0') {
        base = 8;
    } else if (digits.find('.') == std::string_view::npos &&
               (digits.find_first_not_of("0123456789_") != std::string_view::npos ||
                (digits.size() > 1 && digits[0] == '0'))) {
        return text;  // "1e5" and "08": a decimal number has a point or only digits, and then no zero in front
    }
    std::string number = (negative ? "-" : "") + std::string(digits);
    std::erase(number, '_');
    if (auto integer = ReadNumber<int64_t>(number, base)) return *integer;
    if (base == 10) {
        if (auto real = ReadNumber<double>(number)) return *real;
    }
    return text;
}

// Builds the value from the parser's events. Aliases are replaced by copies, which count against the limits.
class ValueBuilder : public YAML::EventHandler {
public:
    explicit ValueBuilder(const YamlLimits& limits) : limits_(limits) {}

    YamlValue Release() { return std::move(result_); }

    void OnDocumentStart(const YAML::Mark&) override {
        if (documents_++ > 0) throw SerialisationException("A YAML text holds more than one record!");
    }
    void OnDocumentEnd() override {}

    void OnNull(const YAML::Mark&, YAML::anchor_t anchor) override { Add(nullptr, {1, 0}, anchor); }

    void OnAlias(const YAML::Mark&, YAML::anchor_t anchor) override {
        auto found = anchors_.find(anchor);
        if (found == anchors_.end()) throw SerialisationException("A YAML text refers to itself!");
        const auto& [value, cost] = found->second;
        Charge(cost);  // before the copy is made
        Put(value, cost, YAML::NullAnchor);
    }

    void OnScalar(const YAML::Mark&, const std::string& tag, YAML::anchor_t anchor, const std::string& text) override {
        Add(ReadScalar(tag, text), {1, text.size()}, anchor);
    }

    void OnSequenceStart(const YAML::Mark&, const std::string& tag, YAML::anchor_t anchor,
                         YAML::EmitterStyle::value) override {
        bool is_tuple = tag == TUPLE_TAG;
        if (!is_tuple && !IsStandard(tag, "seq")) ThrowUnknownTag(tag);
        Open({.kind = is_tuple ? Kind::TUPLE : Kind::LIST, .anchor = anchor});
    }
    void OnSequenceEnd() override {
        Frame frame = Close();
        if (frame.kind == Kind::TUPLE) {
            Put(YamlValue::Tuple{std::move(frame.items)}, frame.cost, frame.anchor);
        } else {
            Put(frame.items, frame.cost, frame.anchor);
        }
    }

    void OnMapStart(const YAML::Mark&, const std::string& tag, YAML::anchor_t anchor,
                    YAML::EmitterStyle::value) override {
        Frame frame{.kind = Kind::MAP, .anchor = anchor};
        if (!IsStandard(tag, "map")) {
            if (!tag.starts_with('!') || !IsRecordName(std::string_view(tag).substr(1))) ThrowUnknownTag(tag);
            frame.map.tag = tag.substr(1);
        }
        Open(std::move(frame));
    }
    void OnMapEnd() override {
        Frame frame = Close();
        Put(frame.map, frame.cost, frame.anchor);
    }

private:
    enum class Kind { LIST, TUPLE, MAP };
    struct Cost {
        size_t values = 0;
        size_t bytes = 0;
    };
    struct Frame {
        Kind kind;
        YAML::anchor_t anchor;
        YamlValue::List items = {};
        YamlValue::Map map = {};
        std::optional<YamlValue> key = {};
        Cost cost = {1, 0};
    };

    // "?" is for values without a tag, "!" for those that the text wants without one.
    static bool IsStandard(const std::string& tag, std::string_view kind) {
        return tag.empty() || tag == "?" || tag == "!" ||
               (tag.starts_with(STANDARD_TAG) && std::string_view(tag).substr(STANDARD_TAG.size()) == kind);
    }

    [[noreturn]] static void ThrowUnknownTag(const std::string& tag) {
        throw SerialisationException("A YAML text holds a value of an unknown kind: " + tag.substr(0, 100));
    }

    static YamlValue ReadScalar(const std::string& tag, const std::string& text) {
        if (tag == "?" || tag.empty()) return ReadPlain(text);
        if (IsStandard(tag, "str")) return text;
        if (!tag.starts_with(STANDARD_TAG)) ThrowUnknownTag(tag);
        std::string_view kind = std::string_view(tag).substr(STANDARD_TAG.size());
        if (kind == "binary") {
            std::string digits = text;
            std::erase_if(digits, [](char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; });
            // The library reads outside its table for other characters.
            if (digits.size() % 4 != 0 || digits.find_first_not_of(BASE64_DIGITS) != std::string::npos) {
                throw SerialisationException("A YAML text holds broken bytes!");
            }
            std::vector<unsigned char> data = YAML::DecodeBase64(digits);
            return Bytes(data.data(), data.size());
        }
        YamlValue value = ReadPlain(text);
        if (kind == "null" && value.IsNone()) return value;
        if (kind == "bool") return value.As<bool>();
        if (kind == "int") return value.As<int64_t>();
        if (kind == "float") return value.As<double>();
        ThrowUnknownTag(tag);
    }

    void Charge(const Cost& cost) {
        total_.values += cost.values;
        total_.bytes += cost.bytes;
        if (total_.values > limits_.max_values || total_.bytes > limits_.max_size) {
            throw SerialisationException("A YAML text holds too much!");
        }
    }

    void Open(Frame frame) {
        if (stack_.size() >= limits_.max_depth) throw SerialisationException("A YAML text is nested too deeply!");
        Charge(frame.cost);
        stack_.push_back(std::move(frame));
    }

    Frame Close() {
        Frame frame = std::move(stack_.back());
        stack_.pop_back();
        return frame;
    }

    void Add(YamlValue value, const Cost& cost, YAML::anchor_t anchor) {
        Charge(cost);
        Put(std::move(value), cost, anchor);
    }

    // Puts a finished value where it belongs.
    void Put(YamlValue value, const Cost& cost, YAML::anchor_t anchor) {
        if (anchor != YAML::NullAnchor) {
            Charge(cost);
            anchors_.insert_or_assign(anchor, std::pair(value, cost));
        }
        if (stack_.empty()) {
            result_ = std::move(value);
            return;
        }
        Frame& frame = stack_.back();
        frame.cost.values += cost.values;
        frame.cost.bytes += cost.bytes;
        if (frame.kind != Kind::MAP) {
            frame.items.push_back(std::move(value));
        } else if (!frame.key) {
            frame.key = std::move(value);
        } else {
            frame.map.entries.Set(*std::move(frame.key), std::move(value));
            frame.key.reset();
        }
    }

    const YamlLimits& limits_;
    int documents_ = 0;
    Cost total_;
    std::vector<Frame> stack_;
    std::unordered_map<YAML::anchor_t, std::pair<YamlValue, Cost>> anchors_;
    YamlValue result_;
};

// Reads a text in place.
class TextBuffer : public std::streambuf {
public:
    explicit TextBuffer(std::string_view text) {
        char* data = const_cast<char*>(text.data());
        setg(data, data, data + text.size());
    }
};

bool IsUtf8(std::string_view text) {
    for (size_t i = 0; i < text.size();) {
        UChar32 code = 0;
        U8_NEXT(text.data(), i, text.size(), code);
        if (code < 0) return false;
    }
    return true;
}

void AddText(std::string& out, std::string_view text) {
    constexpr char DIGITS[] = "0123456789abcdef";
    out += '"';
    for (size_t i = 0; i < text.size();) {
        size_t start = i;
        UChar32 code = 0;
        U8_NEXT(text.data(), i, text.size(), code);
        if (code < 0) {
            out += "\xef\xbf\xbd";
        } else if (code < 0x20 || (code >= 0x7f && code < 0xa0)) {
            out += "\\x";
            out += DIGITS[code >> 4];
            out += DIGITS[code & 15];
        } else {
            if (code == '"' || code == '\\') out += '\\';
            out.append(text, start, i - start);
        }
    }
    out += '"';
}

void AddFloat(std::string& out, double value) {
    if (std::isnan(value)) {
        out += ".nan";
    } else if (std::isinf(value)) {
        out += value < 0 ? "-.inf" : ".inf";
    } else {
        char buffer[32];
        std::string digits(buffer, std::to_chars(buffer, buffer + sizeof(buffer), value).ptr);
        // Without a point it would not be read as a float.
        if (digits.find('.') == std::string::npos) digits.insert(std::min(digits.find('e'), digits.size()), ".0");
        out += digits;
    }
}

template <class... F>
struct Overloaded : F... {
    using F::operator()...;
};

}  // namespace

YamlValue ParseYaml(std::string_view text, const YamlLimits& limits) {
    if (text.size() > limits.max_size) throw SerialisationException("A YAML text is too large!");
    if (!IsUtf8(text)) throw SerialisationException("A YAML text is not UTF-8!");
    try {
        TextBuffer buffer(text);
        std::istream stream(&buffer);
        YAML::Parser parser(stream);
        ValueBuilder builder(limits);
        while (parser.HandleNextDocument(builder)) {
        }
        return builder.Release();
    } catch (const TarvelException&) {
        throw;
    } catch (const std::exception& e) {
        throw SerialisationException(std::string("Could not read YAML: ") + e.what());
    }
}

std::string DumpYaml(const YamlValue& value) {
    std::string out;
    auto add_items = [&](const YamlValue::List& items) {
        out += '[';
        for (size_t i = 0; i < items.size(); ++i) out += (i > 0 ? ", " : "") + DumpYaml(items[i]);
        out += ']';
    };
    std::visit(Overloaded{
                   [&](std::monostate) { out += "null"; },
                   [&](bool boolean) { out += boolean ? "true" : "false"; },
                   [&](int64_t integer) { out += std::to_string(integer); },
                   [&](double real) { AddFloat(out, real); },
                   [&](const std::string& text) { AddText(out, text); },
                   [&](const Bytes& bytes) {
                       out += fmt::format("!!binary \"{}\"", YAML::EncodeBase64(bytes.udata(), bytes.size()));
                   },
                   [&](const YamlValue::List& items) { add_items(items); },
                   [&](const YamlValue::Tuple& tuple) {
                       out += TUPLE_TAG;
                       out += ' ';
                       add_items(tuple.items);
                   },
                   [&](const YamlValue::Map& map) {
                       if (!map.tag.empty()) out += fmt::format("!{} ", map.tag);
                       out += '{';
                       const char* separator = "";
                       for (const auto& [key, mapped] : map.entries) {
                           // The mark allows keys of any kind and length.
                           out += fmt::format("{}{} : {}", separator, "? " + DumpYaml(key), DumpYaml(mapped));
                           separator = ", ";
                       }
                       out += '}';
                   },
               },
               value.content_);
    return out;
}

bool operator==(const YamlValue::Map& a, const YamlValue::Map& b) {
    return a.tag == b.tag && std::equal(a.entries.begin(), a.entries.end(), b.entries.begin(), b.entries.end());
}

void YamlValue::Set(YamlValue key, YamlValue value) {
    if (IsNone()) content_ = Map();
    GetMap();
    std::get<Map>(content_).entries.Set(std::move(key), std::move(value));
}

const YamlValue::Map& YamlValue::GetMap() const {
    return Expect<Map>("a map");
}

const YamlValue::List& YamlValue::GetItems() const {
    if (const Tuple* tuple = std::get_if<Tuple>(&content_)) return tuple->items;
    return Expect<List>("a list");
}

void YamlValue::ThrowWrongKind(const char* wanted) {
    throw SerialisationException(fmt::format("Expected {}, but the record holds another value!", wanted));
}

void YamlValue::ThrowMissing(const YamlValue& key) {
    throw SerialisationException(fmt::format("A record lacks {}!", DumpYaml(key)));
}

}  // namespace tarvel

size_t std::hash<tarvel::YamlValue>::operator()(const tarvel::YamlValue& value) const {
    return std::hash<std::string>()(tarvel::DumpYaml(value));
}
