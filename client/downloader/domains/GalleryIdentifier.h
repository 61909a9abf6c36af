#pragma once

#include <optional>
#include <string>

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "foundation/base/model/Enumerations.h"

namespace tarvel::client {

class Booru;
class PageParser;

// How older versions named the source of a download. It is only read, to upgrade stored importers and subscriptions.
class GalleryIdentifier : public Serialisable<GalleryIdentifier, SERIALISABLE_TYPE_GALLERY_IDENTIFIER, 1> {
public:
    explicit GalleryIdentifier(std::optional<SiteType> site_type = std::nullopt,
                               std::optional<std::string> additional_info = std::nullopt)
        : site_type_(site_type), additional_info_(std::move(additional_info)) {}

    std::optional<SiteType> GetSiteType() const { return site_type_; }
    const std::optional<std::string>& GetAdditionalInfo() const { return additional_info_; }  // a booru's name

    std::string ToString() const;

    friend bool operator==(const GalleryIdentifier& a, const GalleryIdentifier& b) {
        return a.site_type_ == b.site_type_ && a.additional_info_ == b.additional_info_;
    }

protected:
    JsonValue GetSerialisableInfo() const override { return ToJsonList(site_type_, additional_info_); }
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override {
        ReadJsonList(info, site_type_, additional_info_);
    }

private:
    std::optional<SiteType> site_type_;
    std::optional<std::string> additional_info_;
};

// The name of the generator that replaces the identifier.
std::string ConvertGalleryIdentifierToGUGName(const GalleryIdentifier& identifier);
// The same with the key of the default generator of that name, or with a new key when there is none.
GUGKeyAndName ConvertGalleryIdentifierToGUGKeyAndName(const GalleryIdentifier& identifier);

// Whether the default generators include a tag search for the booru of this name. Such a booru needs no conversion.
bool IsBuiltInBooruName(std::string_view name);

struct ConvertedBooru {
    std::shared_ptr<GalleryURLGenerator> gug;
    std::shared_ptr<PageParser> gallery_parser;
    std::shared_ptr<PageParser> post_parser;
};
ConvertedBooru ConvertBooruToNewObjects(const Booru& booru);

}  // namespace tarvel::client

template <>
struct std::hash<tarvel::client::GalleryIdentifier> {
    size_t operator()(const tarvel::client::GalleryIdentifier& identifier) const noexcept {
        return std::hash<std::optional<std::string>>()(identifier.GetAdditionalInfo()) * 31 +
               std::hash<std::optional<tarvel::SiteType>>()(identifier.GetSiteType());
    }
};
