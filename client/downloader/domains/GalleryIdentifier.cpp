#include "client/downloader/domains/GalleryIdentifier.h"

#include <fmt/format.h>

#include "client/core/stored/Booru.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/ParseFormulaHTML.h"

namespace tarvel::client {

namespace {

const char* GetLabel(std::optional<SiteType> site_type) {
    return site_type ? site_type_string_lookup[*site_type] : "unknown";
}

GUGPtr FindDefaultGUG(std::string name) {
    return FindGUG(GetDefaultGUGs(), {Bytes(), std::move(name)});
}

std::string GetTagSearchName(std::string_view booru_name) {
    return fmt::format("{} tag search", booru_name);
}

ParseRuleHTML FindByAttribute(std::optional<std::string> tag_name, const std::string& attribute,
                              const std::string& value) {
    return ParseRuleHTML({.tag_name = std::move(tag_name), .tag_attributes = {{attribute, value}}});
}

ContentParser MakeURLParser(std::string name, std::vector<ParseRuleHTML> rules, std::string attribute,
                            int64_t priority) {
    return ContentParser(
        std::move(name), URLContent{URL_TYPE_DESIRED, priority},
        std::make_shared<ParseFormulaHTML>(std::move(rules), HTML_CONTENT_ATTRIBUTE, std::move(attribute)));
}

}  // namespace

std::string GalleryIdentifier::ToString() const {
    return site_type_ == SITE_TYPE_BOORU && additional_info_ ? *additional_info_ : GetLabel(site_type_);
}

bool IsBuiltInBooruName(std::string_view name) {
    return FindDefaultGUG(GetTagSearchName(name)) != nullptr;
}

std::string ConvertGalleryIdentifierToGUGName(const GalleryIdentifier& identifier) {
    switch (identifier.GetSiteType().value_or(SITE_TYPE_DEFAULT)) {
        case SITE_TYPE_DEVIANT_ART:
            return "deviant art artist lookup";
        case SITE_TYPE_TUMBLR:
            return "tumblr username lookup";
        case SITE_TYPE_NEWGROUNDS:
            return "newgrounds artist lookup";
        case SITE_TYPE_HENTAI_FOUNDRY_ARTIST:
            return "hentai foundry artist lookup";
        case SITE_TYPE_HENTAI_FOUNDRY_TAGS:
            return "hentai foundry tag search";
        case SITE_TYPE_PIXIV_ARTIST_ID:
            return "pixiv artist lookup";
        case SITE_TYPE_PIXIV_TAG:
            return "pixiv tag search";
        case SITE_TYPE_BOORU:
            if (const auto& name = identifier.GetAdditionalInfo()) {
                return IsBuiltInBooruName(*name) ? GetTagSearchName(*name) : *name;
            }
            [[fallthrough]];
        default:
            return "unknown site";
    }
}

GUGKeyAndName ConvertGalleryIdentifierToGUGKeyAndName(const GalleryIdentifier& identifier) {
    std::string name = ConvertGalleryIdentifierToGUGName(identifier);
    GUGPtr gug = FindDefaultGUG(name);
    return {gug ? gug->GetGUGKey() : GenerateKey(), name};
}

ConvertedBooru ConvertBooruToNewObjects(const Booru& booru) {
    constexpr std::string_view INDEX = "%index%";
    auto [search_url, separator, advance_by_page_number, thumbnail_class, image_id, image_data, namespaces] =
        booru.GetData();
    std::string name = fmt::format("zzz - auto-generated from legacy booru system - {}", booru.GetName());

    for (size_t place = search_url.find(INDEX); place != std::string::npos; place = search_url.find(INDEX, place)) {
        search_url.replace(place, INDEX.size(), advance_by_page_number ? "1" : "0");
    }
    auto gug = std::make_shared<GalleryURLGenerator>(name + " search");
    gug->url_template = search_url;
    gug->search_terms_separator = separator;
    gug->initial_search_text = "tag search";
    gug->example_search_text = "blonde_hair blue_eyes";

    const ParseRuleHTML links({.tag_name = "a"});
    PageParser::Fields gallery{.example_urls = {gug->GetExampleURL()}};
    gallery.content_parsers.push_back(MakeURLParser("get post urls (based on old booru thumb search)",
                                                    {FindByAttribute(std::nullopt, "class", thumbnail_class), links},
                                                    "href", 50));

    PageParser::Fields post;
    if (image_id) {
        post.content_parsers.push_back(MakeURLParser("get image file link url (based on old booru parser)",
                                                     {FindByAttribute("a", "id", *image_id)}, "href", 75));
        post.content_parsers.push_back(MakeURLParser("get image file src url (based on old booru parser)",
                                                     {FindByAttribute("img", "id", *image_id)}, "src", 50));
    } else if (image_data) {
        ParseRuleHTML rule({.tag_name = "a",
                            .should_test_tag_string = true,
                            .tag_string_string_match = StringMatch::Fixed(*image_data)});
        post.content_parsers.push_back(
            MakeURLParser("get image file url (based on old booru parser)", {rule}, "href", 50));
    }
    for (const auto& [class_name, tag_namespace] : namespaces) {
        std::vector rules{FindByAttribute(std::nullopt, "class", class_name), links};
        post.content_parsers.emplace_back(fmt::format("get \"{}\" tags", tag_namespace), TagContent{tag_namespace},
                                          std::make_shared<ParseFormulaHTML>(std::move(rules), HTML_CONTENT_STRING));
    }

    return {gug, std::make_shared<PageParser>(name + " gallery page parser", std::move(gallery)),
            std::make_shared<PageParser>(name + " post page parser", std::move(post))};
}

}  // namespace tarvel::client
