#pragma once

#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/serialisation/Yaml.h"

namespace tarvel::client {

// What a field of a board's form is for.
enum FormFieldType : int {
    FIELD_VERIFICATION_RECAPTCHA = 0,
    FIELD_COMMENT = 1,
    FIELD_TEXT = 2,
    FIELD_CHECKBOX = 3,
    FIELD_FILE = 4,
    FIELD_THREAD_ID = 5,
    FIELD_PASSWORD = 6,
};
// In the order in which menus offer them.
inline constexpr TextLookup<FormFieldType, 7> field_string_lookup{{{
    {FIELD_VERIFICATION_RECAPTCHA, "recaptcha"},
    {FIELD_COMMENT, "comment"},
    {FIELD_TEXT, "text"},
    {FIELD_CHECKBOX, "checkbox"},
    {FIELD_FILE, "file"},
    {FIELD_THREAD_ID, "thread id"},
    {FIELD_PASSWORD, "password"},
}}};
inline FormFieldType GetFormFieldType(std::string_view text) {
    for (const auto& [type, type_text] : field_string_lookup) {
        if (type_text == text) return type;
    }
    throw DataMissing(fmt::format("There is no form field \"{}\"!", text));
}

// What a board wants of a file.
enum Restriction : int {
    RESTRICTION_MIN_RESOLUTION = 0,  // width and height
    RESTRICTION_MAX_RESOLUTION = 1,
    RESTRICTION_MAX_FILE_SIZE = 2,  // bytes
    RESTRICTION_ALLOWED_MIMES = 3,
};

// How far the posting of a file has come.
enum DumpState : int {
    DUMPER_NOT_DUMPED = 0,
    DUMPER_DUMPED_OK = 1,
    DUMPER_RECOVERABLE_ERROR = 2,
    DUMPER_UNRECOVERABLE_ERROR = 3,
};

// How files were posted to a board of a site. The database keeps these records, by site, for whoever made some.
class Imageboard : public TarvelYAMLBase {
public:
    using FormField = std::tuple<std::string, FormFieldType, std::string, bool>;  // name, type, default, editable
    using Restrictions = std::map<Restriction, YamlValue>;

    Imageboard(std::string name, std::string post_url, int flood_time, std::vector<FormField> form_fields,
               Restrictions restrictions)
        : name_(std::move(name)),
          post_url_(std::move(post_url)),
          flood_time_(flood_time),
          form_fields_(std::move(form_fields)),
          restrictions_(std::move(restrictions)) {}

    const std::string& GetName() const { return name_; }
    // The URL to post to, the seconds between two posts, the form and the restrictions.
    std::tuple<std::string, int, std::vector<FormField>, Restrictions> GetBoardInfo() const {
        return {post_url_, flood_time_, form_fields_, restrictions_};
    }
    bool IsOKToPost() const { return true; }  // whatever the file; the board itself judges

    YamlValue ToYaml() const override {
        YamlValue::Map record{.tag = "Imageboard"};
        record.entries.Set("name", name_);
        record.entries.Set("post_url", post_url_);
        record.entries.Set("flood_time", flood_time_);
        record.entries.Set("form_fields", form_fields_);
        record.entries.Set("restrictions", restrictions_);
        return record;
    }
    static Imageboard FromYaml(const YamlValue& value) {
        return {value.Get<std::string>("name"), value.Get<std::string>("post_url"), value.Get<int>("flood_time"),
                value.Get<std::vector<FormField>>("form_fields"), value.Get<Restrictions>("restrictions")};
    }

private:
    std::string name_;
    std::string post_url_;
    int flood_time_;
    std::vector<FormField> form_fields_;
    Restrictions restrictions_;
};

}  // namespace tarvel::client
