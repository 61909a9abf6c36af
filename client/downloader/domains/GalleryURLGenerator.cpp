#include "client/downloader/domains/GalleryURLGenerator.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/downloader/domains/NetworkDomainManager.h"
#include "foundation/base/text/PercentEncoding.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {
// Template and separator may come from a shared file, and multiply each other's length.
constexpr size_t MAX_GALLERY_URL_SIZE = 1 << 20;
}  // namespace

std::string GalleryURLGenerator::GenerateGalleryURL(std::string_view query_text) const {
    if (replacement_phrase.empty()) throw GUGException("No replacement phrase!");
    size_t place = url_template.find(replacement_phrase);
    if (place == std::string::npos) throw GUGException("Replacement phrase not in URL template!");
    bool search_is_in_path = url_template.find('?') >= place;

    auto append = [](std::string& text, std::string_view more) {
        if (text.size() + more.size() > MAX_GALLERY_URL_SIZE) throw GUGException("The gallery URL would be too long!");
        text += more;
    };

    std::string search;
    bool first = true;
    for (std::string_view term : SplitAt(query_text, ' ')) {
        bool encode = search_is_in_path || HasText(term, search_terms_separator) ||
                      term.find_first_of("&=/?#+") != std::string_view::npos;
        if (!std::exchange(first, false)) append(search, search_terms_separator);
        append(search, encode ? PercentEncode(term, "") : std::string(term));
    }

    std::string url;
    std::string_view rest = url_template;
    for (; place != std::string_view::npos; place = rest.find(replacement_phrase)) {
        append(url, rest.substr(0, place));
        append(url, search);
        rest.remove_prefix(place + replacement_phrase.size());
    }
    append(url, rest);
    return url;
}

std::vector<std::string> GalleryURLGenerator::GenerateGalleryURLs(std::string_view query_text,
                                                                  const NetworkDomainManager&) const {
    return {GenerateGalleryURL(query_text)};
}

std::vector<std::string> GalleryURLGenerator::GetExampleURLs(const NetworkDomainManager&) const {
    return {GetExampleURL()};
}

bool GalleryURLGenerator::IsFunctional(const NetworkDomainManager& domains) const {
    try {
        return domains.GetURLParseCapability(GetExampleURL()).can_parse;
    } catch (const ParseException&) {
        return false;
    }
}

std::string GalleryURLGenerator::GetSafeSummary() const {
    std::string url = url_template;
    try {
        url = GetExampleURL();
    } catch (const GUGException&) {
        // A broken generator is still listed, by its template's host.
    }
    return fmt::format("Downloader \"{}\" - {}", name_, URLParts::Split(url).netloc);
}

JsonValue GalleryURLGenerator::GetSerialisableInfo() const {
    return ToJsonList(gug_key, url_template, replacement_phrase, search_terms_separator, initial_search_text,
                      example_search_text);
}

void GalleryURLGenerator::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, gug_key, url_template, replacement_phrase, search_terms_separator, initial_search_text,
                 example_search_text);
}

// ---- NestedGalleryURLGenerator

std::vector<Bytes> NestedGalleryURLGenerator::GetGUGKeys() const {
    std::vector<Bytes> keys;
    for (const auto& [key, name] : gug_keys_and_names) keys.push_back(key);
    return keys;
}

std::vector<std::string> NestedGalleryURLGenerator::GetGUGNames() const {
    std::vector<std::string> names;
    for (const auto& [key, name] : gug_keys_and_names) names.push_back(name);
    return names;
}

void NestedGalleryURLGenerator::RepairGUGs(const std::vector<GUGPtr>& available_gugs) {
    std::vector<GUGKeyAndName> repaired;
    for (const GUGKeyAndName& member : gug_keys_and_names) {
        if (GUGPtr gug = FindGUG(available_gugs, member)) repaired.push_back(gug->GetGUGKeyAndName());
    }
    gug_keys_and_names = std::move(repaired);
}

std::vector<std::shared_ptr<const GalleryURLGenerator>> NestedGalleryURLGenerator::FindMembers(
    const NetworkDomainManager& domains) const {
    std::vector<std::shared_ptr<const GalleryURLGenerator>> members;
    for (const GUGKeyAndName& member : gug_keys_and_names) {
        if (auto gug = std::dynamic_pointer_cast<const GalleryURLGenerator>(domains.GetGUG(member))) {
            members.push_back(std::move(gug));
        }
    }
    return members;
}

std::vector<std::string> NestedGalleryURLGenerator::GenerateGalleryURLs(std::string_view query_text,
                                                                        const NetworkDomainManager& domains) const {
    std::vector<std::string> urls;
    for (const auto& member : FindMembers(domains)) urls.push_back(member->GenerateGalleryURL(query_text));
    return urls;
}

std::vector<std::string> NestedGalleryURLGenerator::GetExampleURLs(const NetworkDomainManager& domains) const {
    std::vector<std::string> urls;
    for (const auto& member : FindMembers(domains)) urls.push_back(member->GetExampleURL());
    return urls;
}

bool NestedGalleryURLGenerator::IsFunctional(const NetworkDomainManager& domains) const {
    return std::ranges::any_of(FindMembers(domains), [&](const auto& member) { return member->IsFunctional(domains); });
}

std::string NestedGalleryURLGenerator::GetSafeSummary() const {
    return fmt::format("Nested downloader \"{}\" - {}", name_, JoinTexts(GetGUGNames(), ", "));
}

JsonValue NestedGalleryURLGenerator::GetSerialisableInfo() const {
    return ToJsonList(gug_key, initial_search_text, gug_keys_and_names);
}

void NestedGalleryURLGenerator::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    ReadJsonList(info, gug_key, initial_search_text, gug_keys_and_names);
}

GUGPtr FindGUG(const std::vector<GUGPtr>& gugs, const GUGKeyAndName& key_and_name) {
    auto found = std::ranges::find(gugs, key_and_name.first, &GUGBase::gug_key);
    if (found == gugs.end()) found = std::ranges::find(gugs, key_and_name.second, &GUGBase::GetName);
    return found == gugs.end() ? nullptr : *found;
}

}  // namespace tarvel::client
