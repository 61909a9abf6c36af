#include "client/media/export/ExportPhrase.h"

#include <fmt/format.h>

#include "client/media/results/MediaResult.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/system/Paths.h"

namespace tarvel::client {

namespace {

// Turns each bracketed piece of the string terms into a term of the type.
ExportTerms SplitOnBrackets(const ExportTerms& terms, char open, char close, ExportTerm::Type type) {
    ExportTerms result;
    for (const ExportTerm& term : terms) {
        if (term.type != ExportTerm::STRING) {
            result.push_back(term);
            continue;
        }
        size_t position = 0;
        for (size_t start; (start = term.text.find(open, position)) != std::string::npos;) {
            const size_t end = term.text.find(close, start);
            if (end == std::string::npos) {
                throw ParseException(fmt::format("Could not parse that phrase: a \"{}\" is not closed.", open));
            }
            result.push_back({ExportTerm::STRING, term.text.substr(position, start - position)});
            result.push_back({type, term.text.substr(start + 1, end - start - 1)});
            position = end + 1;
        }
        result.push_back({ExportTerm::STRING, term.text.substr(position)});
    }
    return result;
}

// The sorted subtags of the file's tags in the namespace, or in all namespaces.
std::string JoinSubtags(const MediaResult& media, const std::optional<std::string>& only_namespace) {
    std::vector<std::string> subtags;
    for (const TagText& tag : media.GetTagsManager()->GetCurrentAndPending()) {
        auto [tag_namespace, subtag] = SplitTag(tag);
        if (!only_namespace || tag_namespace == *only_namespace) subtags.push_back(std::move(subtag));
    }
    std::ranges::sort(subtags);
    return JoinTexts(subtags, ", ");
}

std::string GetTermText(const MediaResult& media, const ExportTerm& term) {
    switch (term.type) {
        case ExportTerm::STRING:
            return term.text;
        case ExportTerm::NAMESPACE:
            return JoinSubtags(media, ToLower(Trim(term.text)));
        case ExportTerm::TAG: {
            const std::string tag = CleanTag(term.text);
            return media.GetTagsManager()->HasTag(tag) ? SplitTag(tag).second : "";
        }
        case ExportTerm::PREDICATE:
            if (term.text == "tags") return JoinSubtags(media, std::nullopt);
            if (term.text == "nn tags") return JoinSubtags(media, "");
            if (term.text == "hash") return media.GetHash().ToHex();
    }
    return "";
}

// On Windows the backslashes of the phrase stay, and make subfolders.
std::string CleanName(std::string name) {
    const std::string_view forbidden = PLATFORM_WINDOWS ? LETTERS_REFUSED_BY_WINDOWS.substr(1) : "/";
    std::ranges::replace_if(name, [&](char c) { return c == '\0' || forbidden.find(c) != forbidden.npos; }, '_');
    if (PLATFORM_WINDOWS) {
        name.erase(std::unique(name.begin(), name.end(), [](char a, char b) { return a == '\\' && b == '\\'; }),
                   name.end());
    }
    return name;
}

void CutToBytes(std::string& text, size_t size) {
    if (text.size() <= size) return;
    while (size > 0 && (text[size] & 0xc0) == 0x80) --size;  // not inside a character
    text.resize(size);
}

}  // namespace

ExportTerms ParseExportPhrase(const std::string& phrase) {
    ExportTerms terms = {{ExportTerm::STRING, phrase}};
    terms = SplitOnBrackets(terms, '[', ']', ExportTerm::NAMESPACE);
    terms = SplitOnBrackets(terms, '{', '}', ExportTerm::PREDICATE);
    return SplitOnBrackets(terms, '(', ')', ExportTerm::TAG);
}

std::string GenerateExportFilename(const std::filesystem::path& destination_folder, const MediaResult& media,
                                   const ExportTerms& terms, std::optional<int64_t> append_number,
                                   size_t max_name_bytes) {
    if (CountCodePoints(destination_folder.string()) > MAX_PATH_LENGTH - 10) {
        throw TarvelException("The destination directory is too long!");
    }

    std::string name;
    for (const ExportTerm& term : terms) {
        std::string text = GetTermText(media, term);
        if (PLATFORM_WINDOWS && term.type != ExportTerm::STRING) std::ranges::replace(text, '\\', '_');
        // Nobody finds a file again that a tag like ".hack" has hidden.
        if (name.empty() && term.type != ExportTerm::STRING && text.starts_with('.')) text.front() = '_';
        name += text;
    }
    name = CleanName(std::move(name));

    const std::string extension = mime_ext_lookup.contains(media.GetMime()) ? mime_ext_lookup[media.GetMime()] : "";
    if (name.ends_with(extension)) name.resize(name.size() - extension.size());
    if (name.empty()) name = media.GetHash().ToHex();  // file managers hide a file that is called ".jpg"

    const size_t used = CountCodePoints((destination_folder / extension).string());
    name.resize(CutToCodePoints(name, MAX_PATH_LENGTH - std::min(used, MAX_PATH_LENGTH)).size());

    const std::string ending = append_number ? fmt::format(" ({}){}", *append_number, extension) : extension;
    if (!PLATFORM_WINDOWS) CutToBytes(name, max_name_bytes - ending.size());
    return name + ending;
}

}  // namespace tarvel::client
