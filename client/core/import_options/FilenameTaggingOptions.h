#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

class TagRules;

// Which tags a local file gets from its path and from a text file beside it. A plain value: whoever edits it replaces
// it whole.
struct FilenameTaggingOptions
    : public Serialisable<FilenameTaggingOptions, SERIALISABLE_TYPE_FILENAME_TAGGING_OPTIONS, 2> {
    using Tags = std::set<std::string>;
    struct NamePart {  // of the path
        bool on = false;
        std::string tag_namespace;
        bool operator==(const NamePart&) const = default;
        JsonValue ToJson() const { return ToJsonList(on, tag_namespace); }
        static NamePart FromJson(const JsonValue& value);
    };

    Tags tags_for_all;
    bool load_from_neighbouring_txt_files = false;
    NamePart add_filename;
    // 0, 1 and 2 count folders from the top, -1, -2 and -3 from the file.
    std::map<int, NamePart> directories = {{0, {}}, {1, {}}, {2, {}}, {-3, {}}, {-2, {}}, {-1, {}}};
    // Regular expressions. What they find in the path, or what their groups do, becomes tags of the namespace.
    std::vector<std::pair<std::string, std::string>> quick_namespaces;
    std::vector<std::string> regexes;

    // Throws when the text file exists but cannot be read or is not UTF-8.
    Tags GetTags(const ServiceKey& service_key, const std::filesystem::path& path, const TagRules& rules) const;

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;
};

// Whether GetTags could read tags from this text file.
bool HoldsReadableTags(const std::filesystem::path& txt_path);

}  // namespace tarvel::client
