#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tarvel {

// Text is UTF-8. Lengths and cuts count code points; case and white space follow Unicode's full rules without a
// locale, so that every machine agrees to the letter. Plain ASCII takes a fast path in each of these.

bool IsWhitespace(char32_t character);

bool IsValidUTF8(std::string_view text);
std::string ReplaceInvalidUTF8(std::string_view text);  // each bad sequence becomes U+FFFD

size_t CountCodePoints(std::string_view text);
std::string_view CutToCodePoints(std::string_view text, size_t count);  // the first ones

// Invalid UTF-8 comes out as U+FFFD.
std::string ToLower(std::string_view text);

inline bool HasText(std::string_view text, std::string_view part) {
    return text.find(part) != std::string_view::npos;
}

// The text without white space at both ends.
std::string_view Trim(std::string_view text);

std::string RemoveNewlines(std::string_view text);

// The texts of any collection, with the separator between them.
template <class Texts>
std::string JoinTexts(const Texts& texts, std::string_view separator) {
    std::string result;
    bool first = true;
    for (const auto& text : texts) {
        if (!std::exchange(first, false)) result += separator;
        result += text;
    }
    return result;
}

// Lower-case hexadecimal digits only; all else is dropped. For hashes that a person pastes.
std::string HexFilter(std::string_view text);

// All lines of pasted or loaded text that have something on them, each without a leading byte-order mark and
// surrounding white space.
std::vector<std::string> DeserialiseNewlinedTexts(std::string_view text);

// Quick guesses about bytes or text. Neither fails, whatever the data.
bool LooksLikeHTML(std::string_view data);
bool LooksLikeJSON(std::string_view data);

struct DecodedText {
    std::string text;      // valid UTF-8
    std::string encoding;  // the one that was used
};

// Text from bytes that claim an encoding. When the claim does not hold, the encoding that the bytes seem to have is
// used if it reads more of them; what still cannot be read becomes U+FFFD. An unknown encoding counts as UTF-8.
DecodedText NonFailingUnicodeDecode(std::string_view bytes, const std::string& encoding);

// A key whose byte order is the order that people expect: case does not count, and runs of digits, however long,
// compare as numbers ("page 2" before "page 10") and come before any text at the same place.
std::string HumanTextSortKey(std::string_view text);

// Sorts by that key; texts with equal keys keep their order.
void HumanTextSort(std::vector<std::string>& texts);

}  // namespace tarvel
