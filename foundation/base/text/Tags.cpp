#include "foundation/base/text/Tags.h"

#include <algorithm>

#include <fmt/format.h>
#include <unicode/utf8.h>

#include "foundation/base/Exceptions.h"

namespace tarvel {

namespace {

constexpr std::string_view SYSTEM = "system:";

std::pair<std::string_view, std::string_view> Split(std::string_view tag) {
    size_t colon = tag.find(':');
    if (colon == std::string_view::npos) return {{}, tag};
    return {tag.substr(0, colon), tag.substr(colon + 1)};
}

bool StartsWithSingleColon(std::string_view text) {
    return text.starts_with(':') && !text.starts_with("::");
}

bool StartsWithJunk(std::string_view text) {
    return text.starts_with(' ') || text.starts_with('-') || text.starts_with(SYSTEM);
}

// Drops line breaks, makes each run of white space one blank, and drops blanks at both ends and junk at the front.
void StripJunk(std::string& text) {
    size_t length = 0;
    bool blank = false;
    for (size_t at = 0; at < text.size();) {
        size_t start = at;
        auto c = static_cast<UChar32>(static_cast<unsigned char>(text[at++]));
        if (c >= 0x80) {
            at = start;
            U8_NEXT(text.data(), at, text.size(), c);
        }
        if (c == '\r' || c == '\n') continue;
        if (IsWhitespace(static_cast<char32_t>(c))) {
            blank = true;
            continue;
        }
        if (blank && length > 0) text[length++] = ' ';
        blank = false;
        while (start < at) text[length++] = text[start++];
    }
    text.resize(length);

    size_t junk = 0;
    while (StartsWithJunk(std::string_view(text).substr(junk))) junk += text[junk] == 's' ? SYSTEM.size() : 1;
    text.erase(0, junk);
}

// Whether cleaning would surely change nothing. Most tags that come in were cleaned before, and are plain ASCII.
bool IsSurelyClean(std::string_view tag) {
    if (tag.empty() || tag.size() > MAX_TAG_LENGTH || tag.front() == ':' || tag.back() == ' ') return false;
    char previous = ' ';
    for (char c : tag) {
        if (c < ' ' || c > '~' || (c >= 'A' && c <= 'Z') || (c == ' ' && previous == ' ')) return false;
        previous = c;
    }
    auto [tag_namespace, subtag] = Split(tag);
    return !tag_namespace.ends_with(' ') && !StartsWithJunk(tag) && !StartsWithJunk(subtag);
}

std::string CleanOnce(std::string_view tag) {
    std::string clean = ToLower(CutToCodePoints(tag, MAX_TAG_LENGTH));
    // Blanks go first: " :)" is the same tag as ":)".
    std::string_view trimmed = Trim(clean);
    if (StartsWithSingleColon(trimmed)) {
        clean = ":" + std::string(trimmed);
    }
    StripJunk(clean);
    if (clean.find(':') == std::string::npos) return clean;
    auto [tag_namespace, subtag] = SplitTag(clean);
    StripJunk(tag_namespace);
    StripJunk(subtag);
    return CombineTag(tag_namespace, subtag);
}

bool IsNumber(std::string_view text) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; });
}

}  // namespace

std::pair<std::string, std::string> SplitTag(std::string_view tag) {
    auto [tag_namespace, subtag] = Split(tag);
    return {std::string(tag_namespace), std::string(subtag)};
}

std::string CombineTag(std::string_view tag_namespace, std::string_view subtag) {
    std::string tag;
    tag.reserve(tag_namespace.size() + 1 + subtag.size());
    if (!tag_namespace.empty() || StartsWithSingleColon(subtag)) tag.append(tag_namespace) += ':';
    return tag.append(subtag);
}

std::string CleanTag(std::string_view tag) {
    try {
        // What one pass uncovers may need cleaning again ("system :inbox"). Each further pass only takes away, so this
        // ends; nearly always at once.
        std::string clean(tag);
        while (!IsSurelyClean(clean)) {
            std::string cleaner = CleanOnce(clean);
            if (cleaner == clean) break;
            clean = std::move(cleaner);
        }
        return clean;
    } catch (const std::exception& e) {
        throw TarvelException(fmt::format("Was unable to parse the tag: {}\n\n{}", tag, e.what()));
    }
}

void CheckTagNotEmpty(std::string_view tag) {
    if (Split(tag).second.empty()) throw SizeException("Received a zero-length tag!");
}

bool CensorshipMatch(std::string_view tag, const std::set<std::string>& censorship_entries) {
    auto [tag_namespace, subtag] = Split(tag);
    return std::any_of(censorship_entries.begin(), censorship_entries.end(), [&](std::string_view entry) {
        if (entry.empty()) return tag_namespace.empty();
        if (entry == ":") return !tag_namespace.empty();
        if (entry.ends_with(':')) return tag_namespace == entry.substr(0, entry.size() - 1);
        if (entry.find(':') != std::string_view::npos) return tag == entry;
        return subtag == entry;
    });
}

std::vector<std::string> SortNumericTags(std::vector<std::string> tags) {
    HumanTextSort(tags);
    return tags;
}

std::vector<std::string> CollapseMultipleSortedNumericTagsToMinMax(std::vector<std::string> tags) {
    if (tags.size() <= 2) return tags;
    if (!std::all_of(tags.begin(), tags.end(), [](const std::string& tag) { return IsNumber(Split(tag).second); })) {
        return tags;
    }
    return {std::move(tags.front()), std::move(tags.back())};
}

}  // namespace tarvel
