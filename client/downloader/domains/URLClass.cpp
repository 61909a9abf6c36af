#include "client/downloader/domains/URLClass.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/downloader/parsing/DecimalInteger.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "foundation/base/text/Text.h"

template <>
struct tarvel::JsonTraits<tarvel::client::URLClass::Component> {
    using Component = client::URLClass::Component;
    static JsonValue Write(const Component& component) { return ToJsonList(component.match, component.default_value); }
    static Component Read(const JsonValue& json) {
        Component component;
        ReadJsonList(json, component.match, component.default_value);
        return component;
    }
};

template <>
struct tarvel::JsonTraits<tarvel::client::URLClass::GalleryIndexIdentifier> {
    using Identifier = client::URLClass::GalleryIndexIdentifier;
    static JsonValue Write(const Identifier& identifier) {
        if (auto* index = std::get_if<int64_t>(&identifier)) return ToJson(*index);
        if (auto* name = std::get_if<std::string>(&identifier)) return ToJson(*name);
        return nullptr;
    }
    static Identifier Read(const JsonValue& json) {
        if (json.is_null()) return {};
        if (json.is_string()) return FromJson<std::string>(json);
        return FromJson<int64_t>(json);
    }
};

namespace tarvel::client {

namespace {

std::string_view StripLeadingSlashes(std::string_view path) {
    return path.substr(std::min(path.size(), path.find_first_not_of('/')));
}

// Writes the reason only when somebody wants it: most classes that are tried on a URL do not fit.
template <class... Arguments>
bool Refuse(std::string* reason, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    if (reason) *reason = fmt::format(format, std::forward<Arguments>(arguments)...);
    return false;
}

bool Passes(const StringMatch& match, std::string_view text, std::string* reason) {
    if (!reason) return match.Matches(text);
    try {
        match.Test(text);
        return true;
    } catch (const StringMatchException& e) {
        return Refuse(reason, "{}", e.what());
    }
}

std::string Advance(std::string_view page_index, int64_t delta) {
    if (auto next = AddToDecimalInteger(page_index, delta)) return *next;
    throw URLClassException("Could not generate next gallery page--index component was not an integer!");
}

// Up to version 5 these were string matches without defaults, in a plain or a serialisable list.
std::vector<URLClass::Component> ReadBarePathComponents(const JsonValue& json) {
    bool is_object = !AsList(json).empty() && AsList(json).front().is_number();
    std::vector<URLClass::Component> components;
    for (StringMatch& match : FromJson<std::vector<StringMatch>>(is_object ? At(json, 2) : json)) {
        components.push_back({std::move(match), std::nullopt});
    }
    return components;
}

// The same for the parameters, in a list of pairs or a serialisable dictionary.
URLClass::Parameters ReadBareParameters(const JsonValue& json) {
    URLClass::Parameters parameters;
    if (!AsList(json).empty() && AsList(json).front().is_number()) {
        auto dictionary = CreateFromSerialisableTuple<SerialisableDictionary>(json);
        for (const auto& [key, match] : *dictionary) {
            parameters.push_back({key.As<std::string>(), {*match.As<StringMatch>(), std::nullopt}});
        }
    } else {
        for (const auto& [key, match] : FromJson<std::vector<std::pair<std::string, StringMatch>>>(json)) {
            parameters.push_back({key, {match, std::nullopt}});
        }
    }
    return parameters;
}

}  // namespace

DissectedURL::DissectedURL(std::string_view url)
    : parts(URLParts::Split(url)), query(ConvertQueryTextToDict(parts.query)) {
    parts.netloc = ToLower(parts.netloc);
    for (std::string_view component : SplitAt(StripLeadingSlashes(parts.path), '/')) {
        path_components.emplace_back(component);
    }
}

URLClass::URLClass(std::string name)
    : Serialisable(std::move(name)),
      url_class_key(GenerateKey()),
      netloc("example.com"),
      path_components{{StringMatch::Fixed("post"), std::nullopt}, {StringMatch::Fixed("page.php"), std::nullopt}},
      parameters{{"s", {StringMatch::Fixed("view"), std::nullopt}},
                 {"id", {StringMatch::Flexible(NUMERIC, "123456"), std::nullopt}},
                 {"page", {StringMatch::Flexible(NUMERIC, "1"), "1"}}},
      example_url("https://example.com/post/page.php?id=123456&s=view") {
    api_lookup_converter.SetExampleString(example_url);
}

void URLClass::Test(std::string_view url) const {
    std::string reason;
    if (!Fits(DissectedURL(url), &reason)) throw URLClassException(reason);
}

bool URLClass::FitsLocation(std::string_view location) const {
    const std::string own = ToLower(netloc);
    if (!match_subdomains) return DomainEqualsAnotherForgivingWWW(location, own);
    return location.ends_with(own) &&
           (location.size() == own.size() || location[location.size() - own.size() - 1] == '.');
}

bool URLClass::Fits(const DissectedURL& url, std::string* reason) const {
    if (!FitsLocation(url.parts.netloc)) {
        return Refuse(reason, "{}{} did not match {}", url.parts.netloc,
                      match_subdomains ? " (potentially excluding subdomains)" : "", netloc);
    }

    for (size_t i = 0; i < path_components.size(); ++i) {
        if (i < url.path_components.size()) {
            if (!Passes(path_components[i].match, url.path_components[i], reason)) return false;
        } else if (!path_components[i].default_value) {
            return Refuse(reason, "{} did not have enough of the required path components!",
                          StripLeadingSlashes(url.parts.path));
        }
    }

    for (const auto& [key, parameter] : parameters) {
        if (auto found = url.query.find(key); found != url.query.end()) {
            if (!Passes(parameter.match, found->second, reason)) return false;
        } else if (!parameter.default_value) {
            return Refuse(reason, "{} not found in {}", key, url.parts.query);
        }
    }
    return true;
}

std::string URLClass::Normalise(std::string_view text) const {
    DissectedURL url(text);
    bool clip = ClippingIsAppropriate();

    URLParts normal{.scheme = preferred_scheme, .user_info = url.parts.user_info, .netloc = url.parts.netloc};
    if (clip && !keep_matched_subdomains && !DomainEqualsAnotherForgivingWWW(normal.netloc, ToLower(netloc))) {
        normal.netloc = ToLower(netloc);
        normal.user_info.clear();  // it was meant for another host
    }

    std::vector<std::string>& path = url.path_components;
    if (clip && path.size() > path_components.size()) path.resize(path_components.size());
    while (path.size() < path_components.size()) {
        const auto& default_value = path_components[path.size()].default_value;
        if (!default_value) throw URLClassException("Could not clip path--given url appeared to be too short!");
        path.push_back(*default_value);
    }
    normal.path = fmt::format("/{}", JoinTexts(path, "/"));

    QueryDict query = clip ? QueryDict() : url.query;
    for (const auto& [key, parameter] : parameters) {
        if (auto found = url.query.find(key); found != url.query.end()) {
            query[key] = found->second;
        } else if (parameter.default_value) {
            query[key] = *parameter.default_value;
        } else {
            throw URLClassException(fmt::format("Could not flesh out query--no default for {} defined!", key));
        }
    }
    normal.query = ConvertQueryDictToText(query);
    return normal.Join();
}

std::string URLClass::GetAPIURL(std::string_view url) const {
    return api_lookup_converter.ConvertToText(Normalise(url));
}

std::string URLClass::GetNextGalleryPage(std::string_view text) const {
    DissectedURL url(Normalise(text));
    auto* index = std::get_if<int64_t>(&gallery_index_identifier);
    auto* key = std::get_if<std::string>(&gallery_index_identifier);

    if (gallery_index_type == GALLERY_INDEX_TYPE_PATH_COMPONENT && index) {
        std::vector<std::string>& path = url.path_components;
        if (*index < 0 || *index >= std::ssize(path)) {
            throw URLClassException("Could not generate next gallery page--not enough path components!");
        }
        path[*index] = Advance(path[*index], gallery_index_delta);
        url.parts.path = fmt::format("/{}", JoinTexts(path, "/"));
    } else if (gallery_index_type == GALLERY_INDEX_TYPE_PARAMETER && key) {
        auto found = url.query.find(*key);
        if (found == url.query.end()) {
            throw URLClassException(
                fmt::format("Could not generate next gallery page--did not find {} in parameters!", *key));
        }
        found->second = Advance(found->second, gallery_index_delta);
        url.parts.query = ConvertQueryDictToText(url.query);
    } else {
        throw TarvelException("Did not understand the next gallery page rules!");
    }
    url.parts.params.clear();
    url.parts.fragment.clear();
    return url.parts.Join();
}

std::string URLClass::GetDomain() const {
    return ConvertDomainIntoSecondLevelDomain(ToLower(netloc));
}

std::string URLClass::GetSafeSummary() const {
    return fmt::format("URL Class \"{}\" - {}", name_, netloc);  // the example may name any other site
}

void URLClass::RegenerateMatchKey() {
    url_class_key = GenerateKey();
}

JsonValue URLClass::GetSerialisableInfo() const {
    return ToJsonList(url_class_key, url_type, preferred_scheme, netloc, match_subdomains, keep_matched_subdomains,
                      path_components, parameters, api_lookup_converter, can_produce_multiple_files,
                      should_be_associated_with_files, gallery_index_type, gallery_index_identifier,
                      gallery_index_delta, example_url);
}

void URLClass::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, url_class_key, url_type, preferred_scheme, netloc, match_subdomains, keep_matched_subdomains,
                 path_components, parameters, api_lookup_converter, can_produce_multiple_files,
                 should_be_associated_with_files, gallery_index_type, gallery_index_identifier, gallery_index_delta,
                 example_url);
}

// Every version keeps the example URL last.
std::pair<int, JsonValue> URLClass::UpdateSerialisableInfo(int version, JsonValue old_info) {
    constexpr size_t SIZES[] = {8, 10, 11, 12, 15};  // of versions 1 to 5
    if (version < 1 || version > 5) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    JsonList info = AsList(old_info);
    if (info.size() != SIZES[version - 1]) ThrowWrongJsonKind("a URL class", old_info);

    if (version == 1) {
        info.insert(info.end() - 1, ToJson(StringConverter({}, FromJson<std::string>(info.back()))));
        info.insert(info.begin(), ToJson(GenerateKey()));
    } else if (version == 2) {
        auto type = FromJson<URLType>(info[1]);
        info.insert(info.end() - 1, ToJson(type == URL_TYPE_FILE || type == URL_TYPE_POST));
    } else if (version == 3) {
        info.insert(info.end() - 2, ToJson(false));
    } else if (version == 4) {
        for (const JsonValue& value : {JsonValue(), JsonValue(), ToJson(1)}) info.insert(info.end() - 1, value);
    } else {
        info[6] = ToJson(ReadBarePathComponents(info[6]));
        info[7] = ToJson(ReadBareParameters(info[7]));
    }
    return {version + 1, std::move(info)};
}

void SortURLClassesByDescendingComplexity(std::vector<URLClassPtr>& url_classes) {
    auto complexity = [](const URLClass& url_class) {
        int precision = url_class.url_type == URL_TYPE_FILE ? 2 : url_class.IsPostURL() ? 1 : 0;
        // An example on another site says nothing about the class.
        const bool is_own_site = url_class.FitsLocation(ToLower(URLParts::Split(url_class.example_url).netloc));
        const std::string_view example = is_own_site ? url_class.example_url : std::string_view();
        return std::tuple(precision, std::ranges::count(example, '/'), std::ranges::count(example, '='));
    };
    StableSort(url_classes, [&](const auto& a, const auto& b) { return complexity(*a) > complexity(*b); });
}

std::vector<std::pair<URLClassPtr, URLClassPtr>> ConvertURLClassesIntoAPIPairs(std::vector<URLClassPtr> url_classes) {
    SortURLClassesByDescendingComplexity(url_classes);
    std::vector<std::pair<URLClassPtr, URLClassPtr>> pairs;
    for (const URLClassPtr& url_class : url_classes) {
        if (!url_class->UsesAPIURL()) continue;
        try {
            DissectedURL api_url(url_class->GetAPIURL());
            auto api_class = std::ranges::find_if(
                url_classes, [&](const URLClassPtr& other) { return other != url_class && other->Matches(api_url); });
            if (api_class != url_classes.end()) pairs.emplace_back(url_class, *api_class);
        } catch (const ParseException&) {
            // A class whose converter fails on its own example has no API class.
        }
    }
    return pairs;
}

}  // namespace tarvel::client
