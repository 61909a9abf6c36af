#include "client/gui/editors/sites/URLClassRules.h"

#include <fmt/format.h>

#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

bool AcceptsPageNumbers(const StringMatch& match) {
    constexpr std::array NUMBERS = {"0", "1", "10", "100", "42"};
    return std::ranges::any_of(NUMBERS, [&](const char* number) { return match.Matches(number); });
}

std::string GetOrdinalWord(size_t index) {
    constexpr std::array WORDS = {"first", "second",  "third",  "fourth", "fifth",
                                  "sixth", "seventh", "eighth", "ninth",  "tenth"};
    return index < WORDS.size() ? WORDS[index] : ConvertIntToPrettyOrdinalString(static_cast<int64_t>(index) + 1);
}

template <class Convert>
std::string ConvertOrExplain(bool is_set, const Convert& convert) {
    if (!is_set) return "none set";
    try {
        return convert();
    } catch (const std::exception& error) {
        return fmt::format("Could not convert - {}", error.what());
    }
}

}  // namespace

GalleryIndexChoices GetGalleryIndexChoices(const std::vector<URLClass::Component>& path_components,
                                           const URLClass::Parameters& parameters) {
    GalleryIndexChoices choices;
    choices.emplace_back("no next gallery page info set", GalleryIndex());
    for (size_t i = 0; i < path_components.size(); ++i) {
        if (!AcceptsPageNumbers(path_components[i].match)) continue;
        choices.emplace_back(fmt::format("{} path component", GetOrdinalWord(i)),
                             GalleryIndex{GALLERY_INDEX_TYPE_PATH_COMPONENT, static_cast<int64_t>(i)});
    }
    for (const auto& [key, component] : parameters) {
        if (!AcceptsPageNumbers(component.match)) continue;
        choices.emplace_back(fmt::format("{} parameter", key), GalleryIndex{GALLERY_INDEX_TYPE_PARAMETER, key});
    }
    return choices;
}

std::string DescribeComponent(const URLClass::Component& component) {
    if (!component.default_value) return component.match.ToString();
    return fmt::format("{} (default \"{}\")", component.match.ToString(), *component.default_value);
}

ExampleURLReport TestExampleURL(const URLClass& url_class) {
    std::string normalised;
    try {
        url_class.Test(url_class.example_url);
        url_class.GetDomain();  // the domain manager refuses a class without one
        normalised = url_class.Normalise(url_class.example_url);
    } catch (const ParseException& error) {
        return {.verdict = fmt::format("Example does not match - {}", error.what())};
    }
    return {
        .matches = true,
        .verdict = "Example matches ok!",
        .normalised_url = normalised,
        .api_url = ConvertOrExplain(url_class.UsesAPIURL(), [&] { return url_class.GetAPIURL(normalised); }),
        .next_gallery_page_url = ConvertOrExplain(url_class.CanGenerateNextGalleryPage(),
                                                  [&] { return url_class.GetNextGalleryPage(normalised); }),
    };
}

}  // namespace tarvel::client
