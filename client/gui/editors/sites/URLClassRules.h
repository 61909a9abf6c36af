#pragma once

#include "client/downloader/domains/URLClass.h"

namespace tarvel::client {

// What the URL class editor shows of a class while it is being edited. No windows.

// Which part of a gallery URL holds the page number.
struct GalleryIndex {
    std::optional<GalleryIndexType> type = {};
    URLClass::GalleryIndexIdentifier identifier = {};

    bool operator==(const GalleryIndex&) const = default;
};
using GalleryIndexChoices = std::vector<std::pair<std::string, GalleryIndex>>;

// "No page number" first, then each path component and parameter that accepts a number.
GalleryIndexChoices GetGalleryIndexChoices(const std::vector<URLClass::Component>& path_components,
                                           const URLClass::Parameters& parameters);

std::string DescribeComponent(const URLClass::Component& component);

// What a class makes of its own example URL. The URLs are empty unless it matches; an error takes the place of one.
struct ExampleURLReport {
    bool matches = false;
    std::string verdict = {};
    std::string normalised_url = {};
    std::string api_url = {};
    std::string next_gallery_page_url = {};
};
ExampleURLReport TestExampleURL(const URLClass& url_class);

}  // namespace tarvel::client
