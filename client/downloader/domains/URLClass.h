#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "client/downloader/domains/URLTools.h"
#include "client/downloader/parsing/StringConverter.h"
#include "client/downloader/parsing/StringMatch.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/serialisation/Serialisable.h"

namespace tarvel::client {

enum GalleryIndexType : int {
    GALLERY_INDEX_TYPE_PATH_COMPONENT = 0,
    GALLERY_INDEX_TYPE_PARAMETER = 1,
};

// A URL taken apart once, with its host in lower case, so that many URL classes can be tried on it.
struct DissectedURL {
    explicit DissectedURL(std::string_view url);

    URLParts parts;
    std::vector<std::string> path_components;
    QueryDict query;
};

// Recognises one kind of URL on one site, writes such URLs in one normal form, and knows their API URL and their next
// gallery page. A plain value; those that the domain manager shares are const, so edit a copy.
struct URLClass : public SerialisableNamed<URLClass, SERIALISABLE_TYPE_URL_CLASS, 6> {
    // What a path component or a parameter's value must be. With a default, a URL may leave it out.
    struct Component {
        StringMatch match;
        std::optional<std::string> default_value;
    };
    using Parameters = std::vector<std::pair<std::string, Component>>;  // one entry per key
    // The index of a path component, or the name of a parameter.
    using GalleryIndexIdentifier = std::variant<std::monostate, int64_t, std::string>;

    explicit URLClass(std::string name = {});  // a post URL on a placeholder host, with a new key

    Bytes url_class_key;
    URLType url_type = URL_TYPE_POST;
    std::string preferred_scheme = "https";
    std::string netloc;
    bool match_subdomains = false;
    bool keep_matched_subdomains = false;
    std::vector<Component> path_components;
    Parameters parameters;
    StringConverter api_lookup_converter;
    bool can_produce_multiple_files = false;
    bool should_be_associated_with_files = true;
    std::optional<GalleryIndexType> gallery_index_type;
    GalleryIndexIdentifier gallery_index_identifier;
    int64_t gallery_index_delta = 1;
    std::string example_url;

    void Test(std::string_view url) const;  // throws URLClassException with the reason
    bool Matches(std::string_view url) const { return Matches(DissectedURL(url)); }
    bool Matches(const DissectedURL& url) const { return Fits(url, nullptr); }
    bool FitsLocation(std::string_view location) const;  // of a URL, in lower case

    // These expect a URL that fits, and throw URLClassException when they cannot do their work.
    std::string Normalise(std::string_view url) const;
    std::string GetAPIURL(std::string_view url) const;  // may also throw StringConvertException
    std::string GetAPIURL() const { return GetAPIURL(example_url); }
    std::string GetNextGalleryPage(std::string_view url) const;  // ask CanGenerateNextGalleryPage first

    bool IsPostURL() const { return url_type == URL_TYPE_POST; }
    bool IsGalleryURL() const { return url_type == URL_TYPE_GALLERY; }
    bool IsWatchableURL() const { return url_type == URL_TYPE_WATCHABLE; }
    bool IsParsable() const { return IsPostURL() || IsGalleryURL() || IsWatchableURL(); }
    bool RefersToOneFile() const { return url_type == URL_TYPE_FILE || (IsPostURL() && !can_produce_multiple_files); }
    bool CanReferToMultipleFiles() const { return IsParsable() && !RefersToOneFile(); }
    bool UsesAPIURL() const { return api_lookup_converter.MakesChanges(); }
    bool ClippingIsAppropriate() const { return should_be_associated_with_files || UsesAPIURL(); }
    bool CanGenerateNextGalleryPage() const { return IsGalleryURL() && gallery_index_type; }
    bool ShouldAssociateWithFiles() const { return should_be_associated_with_files; }

    std::string GetDomain() const;  // the second-level domain; throws URLClassException for an invalid location
    std::string GetSafeSummary() const;
    URLType GetURLType() const { return url_type; }
    const std::string& GetExampleURL() const { return example_url; }
    void SetExampleURL(std::string url) { example_url = std::move(url); }
    const Bytes& GetMatchKey() const { return url_class_key; }
    void SetMatchKey(Bytes key) { url_class_key = std::move(key); }
    void RegenerateMatchKey();
    auto GetGalleryIndexValues() const {
        return std::tuple(gallery_index_type, gallery_index_identifier, gallery_index_delta);
    }
    auto ToTuple() const {
        return std::tuple(url_type, preferred_scheme, netloc, match_subdomains, keep_matched_subdomains,
                          path_components, parameters, api_lookup_converter, can_produce_multiple_files,
                          should_be_associated_with_files, example_url);
    }

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    bool Fits(const DissectedURL& url, std::string* reason) const;  // `reason` may be null
};
using URLClassPtr = std::shared_ptr<const URLClass>;

// The order in which classes are tried: file URLs, then post URLs, then the others; among equals those with the longer
// example URL, if that is one of their own site. Stable.
void SortURLClassesByDescendingComplexity(std::vector<URLClassPtr>& url_classes);

// Each class that uses an API URL, with the class that its example's API URL belongs to.
std::vector<std::pair<URLClassPtr, URLClassPtr>> ConvertURLClassesIntoAPIPairs(std::vector<URLClassPtr> url_classes);

}  // namespace tarvel::client
