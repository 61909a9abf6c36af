#include "foundation/base/text/Text.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>

#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/ucnv.h>
#include <unicode/ucsdet.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/serialisation/Json.h"

namespace tarvel {

namespace {

constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
constexpr std::string_view REPLACEMENT = "\xEF\xBF\xBD";

bool IsASCII(std::string_view text) {
    unsigned char all = 0;
    for (unsigned char byte : text) all |= byte;
    return all < 0x80;
}

bool IsDigit(char byte) {
    return byte >= '0' && byte <= '9';
}

void CheckICU(UErrorCode status, const char* doing) {
    if (U_FAILURE(status)) throw TarvelException(fmt::format("{} failed: {}", doing, u_errorName(status)));
}

template <auto Close>
struct Closer {
    template <class T>
    void operator()(T* handle) const {
        Close(handle);
    }
};
using Converter = std::unique_ptr<UConverter, Closer<ucnv_close>>;
using Detector = std::unique_ptr<UCharsetDetector, Closer<ucsdet_close>>;

Converter OpenConverter(const std::string& encoding) {
    UErrorCode status = U_ZERO_ERROR;
    Converter converter(encoding.empty() ? nullptr : ucnv_open(encoding.c_str(), &status));
    if (!converter || U_FAILURE(status)) return nullptr;
    // Web pages that name one of the first use the characters of the second, too, as browsers know.
    constexpr std::pair<const char*, const char*> wider[] = {
        {"iso-8859-1", "windows-1252"}, {"gb2312", "gb18030"}, {"euc-kr", "windows-949"}};
    const std::string_view name = ucnv_getName(converter.get(), &status);
    for (const auto& [narrow, wide] : wider) {
        if (name == ucnv_getAlias(narrow, 0, &status)) return OpenConverter(wide);
    }
    return converter;
}

// False when there are bad bytes and they are not to be replaced.
bool Decode(std::string_view bytes, UConverter* converter, bool replace, std::string& text) {
    UErrorCode status = U_ZERO_ERROR;
    ucnv_reset(converter);
    ucnv_setToUCallBack(converter, replace ? UCNV_TO_U_CALLBACK_SUBSTITUTE : UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr,
                        nullptr, &status);
    text.clear();
    const char* source = bytes.data();
    const char* end = source + bytes.size();
    UChar buffer[4096];
    icu::UnicodeString decoded;
    do {
        status = U_ZERO_ERROR;
        UChar* target = buffer;
        ucnv_toUnicode(converter, &target, buffer + std::size(buffer), &source, end, nullptr, true, &status);
        decoded.append(buffer, static_cast<int32_t>(target - buffer));
    } while (status == U_BUFFER_OVERFLOW_ERROR);
    if (U_FAILURE(status)) return false;
    decoded.toUTF8String(text);
    return true;
}

size_t CountReplacements(std::string_view text) {
    size_t count = 0;
    for (size_t at = text.find(REPLACEMENT); at != std::string_view::npos;
         at = text.find(REPLACEMENT, at + REPLACEMENT.size())) {
        ++count;
    }
    return count;
}

// The name of the encoding that the bytes seem to have; empty when that is not clear enough.
std::string DetectEncoding(std::string_view bytes) {
    constexpr size_t ENOUGH = 65536;
    constexpr int MIN_CONFIDENCE = 85;
    UErrorCode status = U_ZERO_ERROR;
    Detector detector(ucsdet_open(&status));
    bytes = bytes.substr(0, ENOUGH);
    ucsdet_setText(detector.get(), bytes.data(), static_cast<int32_t>(bytes.size()), &status);
    const UCharsetMatch* match = ucsdet_detect(detector.get(), &status);
    if (U_FAILURE(status) || !match || ucsdet_getConfidence(match, &status) <= MIN_CONFIDENCE) return {};
    const char* name = ucsdet_getName(match, &status);
    return U_SUCCESS(status) && name ? name : "";
}

}  // namespace

bool IsWhitespace(char32_t c) {
    if (c < 0x80) return c == ' ' || (c >= 0x09 && c <= 0x0D) || (c >= 0x1C && c <= 0x1F);
    return c == 0x85 || c == 0xA0 || c == 0x1680 || (c >= 0x2000 && c <= 0x200A) || c == 0x2028 || c == 0x2029 ||
           c == 0x202F || c == 0x205F || c == 0x3000;
}

bool IsValidUTF8(std::string_view text) {
    if (IsASCII(text)) return true;
    for (size_t at = 0; at < text.size();) {
        UChar32 c;
        U8_NEXT(text.data(), at, text.size(), c);
        if (c < 0) return false;
    }
    return true;
}

std::string ReplaceInvalidUTF8(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        size_t start = at;
        UChar32 c;
        U8_NEXT(text.data(), at, text.size(), c);
        result += c < 0 ? REPLACEMENT : text.substr(start, at - start);
    }
    return result;
}

size_t CountCodePoints(std::string_view text) {
    return static_cast<size_t>(
        std::count_if(text.begin(), text.end(), [](char byte) { return !U8_IS_TRAIL(static_cast<uint8_t>(byte)); }));
}

std::string_view CutToCodePoints(std::string_view text, size_t count) {
    if (text.size() <= count) return text;
    for (size_t at = 0; at < text.size(); ++at) {
        if (U8_IS_TRAIL(static_cast<uint8_t>(text[at]))) continue;
        if (count == 0) return text.substr(0, at);
        --count;
    }
    return text;
}

std::string ToLower(std::string_view text) {
    std::string result;
    if (IsASCII(text)) {
        result = text;
        for (char& byte : result) {
            if (byte >= 'A' && byte <= 'Z') byte += 'a' - 'A';
        }
        return result;
    }
    if (!IsValidUTF8(text)) return ToLower(ReplaceInvalidUTF8(text));
    result.reserve(text.size());
    icu::StringByteSink<std::string> sink(&result);
    UErrorCode status = U_ZERO_ERROR;
    icu::CaseMap::utf8ToLower("", 0, icu::StringPiece(text.data(), static_cast<int32_t>(text.size())), sink, nullptr,
                              status);
    CheckICU(status, "Lower-casing");
    return result;
}

std::string_view Trim(std::string_view text) {
    auto is_blank = [](UChar32 c) { return c >= 0 && IsWhitespace(static_cast<char32_t>(c)); };
    int32_t start = 0;
    auto end = static_cast<int32_t>(text.size());
    while (start < end) {
        int32_t next = start;
        UChar32 c;
        U8_NEXT(text.data(), next, end, c);
        if (!is_blank(c)) break;
        start = next;
    }
    while (end > start) {
        int32_t previous = end;
        UChar32 c;
        U8_PREV(text.data(), start, previous, c);
        if (!is_blank(c)) break;
        end = previous;
    }
    return text.substr(static_cast<size_t>(start), static_cast<size_t>(end - start));
}

std::string RemoveNewlines(std::string_view text) {
    std::string result(text);
    std::erase_if(result, [](char byte) { return byte == '\r' || byte == '\n'; });
    return result;
}

std::string HexFilter(std::string_view text) {
    std::string result;
    for (char byte : text) {
        if (byte >= 'A' && byte <= 'F') byte += 'a' - 'A';
        if (IsDigit(byte) || (byte >= 'a' && byte <= 'f')) result += byte;
    }
    return result;
}

std::vector<std::string> DeserialiseNewlinedTexts(std::string_view text) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        size_t end = std::min(text.find_first_of("\r\n"), text.size());
        std::string_view line = text.substr(0, end);
        if (line.starts_with(BYTE_ORDER_MARK)) line.remove_prefix(BYTE_ORDER_MARK.size());
        if (line = Trim(line); !line.empty()) lines.emplace_back(line);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return lines;
}

bool LooksLikeHTML(std::string_view data) {
    return data.find("<html") != std::string_view::npos || data.find("<HTML") != std::string_view::npos;
}

bool LooksLikeJSON(std::string_view data) {
    try {
        ParseJson(data);
        return true;
    } catch (const TarvelException&) {
        return false;
    }
}

DecodedText NonFailingUnicodeDecode(std::string_view bytes, const std::string& encoding) {
    DecodedText result{{}, encoding};
    Converter converter = OpenConverter(encoding);
    if (!converter) {
        result.encoding = "utf-8";
        converter = OpenConverter(result.encoding);
    }
    if (Decode(bytes, converter.get(), false, result.text)) return result;
    Decode(bytes, converter.get(), true, result.text);

    std::string detected = DetectEncoding(bytes);
    if (Converter other = OpenConverter(detected)) {
        std::string text;
        if (Decode(bytes, other.get(), true, text) && CountReplacements(text) < CountReplacements(result.text)) {
            return {std::move(text), std::move(detected)};
        }
    }
    return result;
}

// Text bytes stand as they are. A run of digits becomes a zero byte, the length of the number, and its digits without
// leading zeros: that orders numbers by value and puts them before text. Zero and one in the text itself are escaped.
std::string HumanTextSortKey(std::string_view text) {
    const std::string lower = ToLower(text);
    std::string key;
    key.reserve(lower.size() + 8);
    for (size_t at = 0; at < lower.size();) {
        if (!IsDigit(lower[at])) {
            char byte = lower[at++];
            if (byte == '\0' || byte == '\1') {
                key += '\1';
                ++byte;
            }
            key += byte;
            continue;
        }
        size_t end = at;
        while (end < lower.size() && IsDigit(lower[end])) ++end;
        while (at < end && lower[at] == '0') ++at;
        size_t digits = end - at;
        key += '\0';
        constexpr size_t LONG = 0xFF;
        key += static_cast<char>(std::min(digits, LONG));
        if (digits >= LONG) {
            for (int shift = 56; shift >= 0; shift -= 8) key += static_cast<char>(uint64_t{digits} >> shift);
        }
        key.append(lower, at, digits);
        at = end;
    }
    return key;
}

void HumanTextSort(std::vector<std::string>& texts) {
    std::vector<std::pair<std::string, size_t>> order;
    order.reserve(texts.size());
    for (const std::string& text : texts) order.emplace_back(HumanTextSortKey(text), order.size());
    std::sort(order.begin(), order.end());
    std::vector<std::string> sorted;
    sorted.reserve(texts.size());
    for (const auto& [key, index] : order) sorted.push_back(std::move(texts[index]));
    texts = std::move(sorted);
}

}  // namespace tarvel
