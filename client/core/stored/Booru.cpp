#include "client/core/stored/Booru.h"

namespace tarvel::client {

Booru::Booru(std::string name, std::string search_url, std::string search_separator, bool advance_by_page_number,
             std::string thumbnail_class_name, std::optional<std::string> image_id,
             std::optional<std::string> image_data, Namespaces tag_class_names_to_namespaces)
    : name_(std::move(name)),
      search_url_(std::move(search_url)),
      search_separator_(std::move(search_separator)),
      advance_by_page_number_(advance_by_page_number),
      thumbnail_class_name_(std::move(thumbnail_class_name)),
      image_id_(std::move(image_id)),
      image_data_(std::move(image_data)),
      tag_class_names_to_namespaces_(std::move(tag_class_names_to_namespaces)) {}

std::tuple<std::string, std::string, bool, std::string, std::optional<std::string>, std::optional<std::string>,
           Booru::Namespaces>
Booru::GetData() const {
    return {search_url_, search_separator_, advance_by_page_number_,       thumbnail_class_name_,
            image_id_,   image_data_,       tag_class_names_to_namespaces_};
}

std::tuple<std::string, bool, std::string, std::string> Booru::GetGalleryParsingInfo() const {
    return {search_url_, advance_by_page_number_, search_separator_, thumbnail_class_name_};
}

std::vector<std::string> Booru::GetNamespaces() const {
    std::vector<std::string> result;
    for (const auto& [class_name, tag_namespace] : tag_class_names_to_namespaces_) result.push_back(tag_namespace);
    return result;
}

YamlValue Booru::ToYaml() const {
    YamlValue::Map record{.tag = "Booru"};
    record.entries.Set("name", name_);
    record.entries.Set("search_url", search_url_);
    record.entries.Set("search_separator", search_separator_);
    record.entries.Set("advance_by_page_number", advance_by_page_number_);
    record.entries.Set("thumbnail_class_name", thumbnail_class_name_);
    record.entries.Set("image_id", image_id_);
    record.entries.Set("image_data", image_data_);
    record.entries.Set("tag_class_names_to_namespaces", tag_class_names_to_namespaces_);
    return record;
}

Booru Booru::FromYaml(const YamlValue& value) {
    return {value.Get<std::string>("name"),
            value.Get<std::string>("search_url"),
            value.Get<std::string>("search_separator"),
            value.Get<bool>("advance_by_page_number"),
            value.Get<std::string>("thumbnail_class_name"),
            value.Get<std::optional<std::string>>("image_id"),
            value.Get<std::optional<std::string>>("image_data"),
            value.Get<Namespaces>("tag_class_names_to_namespaces")};
}

}  // namespace tarvel::client
