#include "client/core/import_options/FilenameTaggingOptions.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/tag_rules/TagRules.h"
#include "foundation/base/text/ComposeText.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Regex.h"
#include "foundation/base/text/Tags.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/reading/InputFile.h"

namespace tarvel::client {

namespace fs = std::filesystem;

namespace {

constexpr size_t MAX_LINE_LENGTH = 1024;
constexpr int64_t MAX_FILE_SIZE = 16 << 20;  // no person lists that many tags of a file

std::string AddNamespace(const std::string& tag_namespace, std::string_view text) {
    return tag_namespace.empty() ? std::string(text) : fmt::format("{}:{}", tag_namespace, text);
}

// Returns std::nullopt when the file or a line of it is too long.
std::optional<std::vector<std::string>> ReadTags(const fs::path& txt_path) {
    InputFile file(txt_path);
    if (file.GetSize() > MAX_FILE_SIZE) return std::nullopt;
    const auto bytes = file.ReadAt(0, static_cast<size_t>(file.GetSize()));
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (!IsValidUTF8(text)) throw ParseException(fmt::format("The text of {} is not UTF-8!", txt_path.string()));
    std::vector<std::string> lines = DeserialiseNewlinedTexts(ComposeText(text));
    for (const std::string& line : lines) {
        if (CountCodePoints(line) > MAX_LINE_LENGTH) return std::nullopt;
    }
    return lines;
}

std::vector<std::string> ReadOrReportTags(const fs::path& txt_path) {
    if (auto tags = ReadTags(txt_path)) return *tags;
    // There may be thousands, and an editor reads them at each change. Popups show the same text once.
    ShowText("Tags were too long--I think this was not a regular text file!");
    Print(fmt::format("Could not parse the tags from {}!", txt_path.string()));
    return {"___had problem parsing .txt file"};
}

// What the expression finds in the text, or what its groups do. One that is wrong finds nothing.
std::vector<std::string> FindTexts(const std::string& pattern, std::string_view text) {
    std::vector<std::string> found;
    try {
        for (const Regex::Match& match : Regex(pattern).FindAll(text)) {
            found.insert(found.end(), match.begin() + (match.size() > 1 ? 1 : 0), match.end());
        }
    } catch (const RegexException&) {
    }
    return found;
}

}  // namespace

bool HoldsReadableTags(const fs::path& txt_path) {
    try {
        return ReadTags(txt_path).has_value();
    } catch (const std::exception&) {
        return false;
    }
}

FilenameTaggingOptions::NamePart FilenameTaggingOptions::NamePart::FromJson(const JsonValue& value) {
    NamePart result;
    ReadJsonList(value, result.on, result.tag_namespace);
    return result;
}

FilenameTaggingOptions::Tags FilenameTaggingOptions::GetTags(const ServiceKey& service_key, const fs::path& path,
                                                             const TagRules& rules) const {
    std::vector<std::string> tags(tags_for_all.begin(), tags_for_all.end());

    fs::path txt_path = path;
    txt_path += ".txt";
    // A long file name leaves no room for ".txt": then there is no such file, which is no error.
    std::error_code error;
    const bool has_txt = load_from_neighbouring_txt_files && fs::exists(txt_path, error);
    if (has_txt) std::ranges::copy(ReadOrReportTags(txt_path), back_inserter(tags));

    const fs::path name = ComposeText(path.string());
    if (add_filename.on) tags.push_back(AddNamespace(add_filename.tag_namespace, name.stem().string()));

    const fs::path folder = name.parent_path().relative_path();
    const std::vector<fs::path> folders(folder.begin(), folder.end());
    for (const auto& [index, part] : directories) {
        const auto place = index < 0 ? static_cast<int64_t>(folders.size()) + index : index;
        if (!part.on || place < 0 || place >= static_cast<int64_t>(folders.size())) continue;
        tags.push_back(AddNamespace(part.tag_namespace, folders[place].string()));
    }

    const std::string text = name.string();
    for (const std::string& regex : regexes) std::ranges::copy(FindTexts(regex, text), back_inserter(tags));
    for (const auto& [tag_namespace, regex] : quick_namespaces) {
        for (const std::string& found : FindTexts(regex, text))
            tags.push_back(fmt::format("{}:{}", tag_namespace, found));
    }

    const Tags siblings = rules.CollapseTags(service_key, CleanTags(tags));
    return rules.FilterCensoredTags(service_key, rules.ExpandTags(service_key, siblings));
}

JsonValue FilenameTaggingOptions::GetSerialisableInfo() const {
    return ToJsonList(tags_for_all, load_from_neighbouring_txt_files, add_filename, directories, quick_namespaces,
                      regexes);
}

void FilenameTaggingOptions::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, tags_for_all, load_from_neighbouring_txt_files, add_filename, directories, quick_namespaces,
                 regexes);
}

std::pair<int, JsonValue> FilenameTaggingOptions::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version != 1) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    // The first three folders had a field each; the last three joined them.
    JsonValue for_all, load, filename, namespaces, expressions;
    std::map<int, NamePart> folders = FilenameTaggingOptions().directories;
    ReadJsonList(old_info, for_all, load, filename, folders[0], folders[1], folders[2], namespaces, expressions);
    return {2, ToJsonList(for_all, load, filename, folders, namespaces, expressions)};
}

}  // namespace tarvel::client
