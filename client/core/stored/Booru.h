#pragma once

#include <map>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "foundation/base/serialisation/Yaml.h"

namespace tarvel::client {

// How older versions read the pages of a site. Only stored records are left of it; an upgrade of the database makes
// downloaders of them.
class Booru : public TarvelYAMLBase {
public:
    using Namespaces = std::map<std::string, std::string>;  // by the class name of a tag's element

    // The search URL has "%tags%" and "%index%" where these belong. Without a value for the image's id its link is
    // known by its text, the image data.
    Booru(std::string name, std::string search_url, std::string search_separator, bool advance_by_page_number,
          std::string thumbnail_class_name, std::optional<std::string> image_id, std::optional<std::string> image_data,
          Namespaces tag_class_names_to_namespaces);

    const std::string& GetName() const { return name_; }
    // All but the name, in the order of the constructor.
    std::tuple<std::string, std::string, bool, std::string, std::optional<std::string>, std::optional<std::string>,
               Namespaces>
    GetData() const;
    // Search URL, whether it advances by page number, search separator and thumbnail class name.
    std::tuple<std::string, bool, std::string, std::string> GetGalleryParsingInfo() const;
    std::vector<std::string> GetNamespaces() const;

    YamlValue ToYaml() const override;
    static Booru FromYaml(const YamlValue& value);

private:
    std::string name_;
    std::string search_url_;
    std::string search_separator_;
    bool advance_by_page_number_;
    std::string thumbnail_class_name_;
    std::optional<std::string> image_id_;
    std::optional<std::string> image_data_;
    Namespaces tag_class_names_to_namespaces_;
};

}  // namespace tarvel::client
