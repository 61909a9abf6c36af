#include "client/downloader/parsing/ResolveURL.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "client/core/URLs.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// Each part but the path keeps its delimiter ("https:", "//host", "?a=b", "#top"), so an absent one is empty.
struct Reference {
    std::string_view scheme, authority, path, query, fragment;
};

Reference Split(std::string_view text) {
    auto take = [&text](size_t length) {
        std::string_view part = text.substr(0, length);
        text.remove_prefix(part.size());
        return part;
    };
    Reference parts;
    parts.scheme = take(GetSchemeLength(text));
    if (text.starts_with("//")) parts.authority = take(text.find_first_of("/?#", 2));
    parts.path = take(text.find_first_of("?#"));
    parts.query = take(text.find('#'));
    parts.fragment = text;
    return parts;
}

std::string RemoveDotSegments(std::string_view path) {
    if (!path.starts_with('/')) return std::string(path);
    std::vector<std::string_view> segments;
    for (size_t start = 1; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        const std::string_view segment = path.substr(start, end - start);
        if (segment == ".." && !segments.empty()) segments.pop_back();
        if (segment != "." && segment != "..") {
            segments.push_back(segment);
        } else if (end == path.size()) {
            segments.emplace_back();
        }
        start = end + 1;
    }
    return "/" + JoinTexts(segments, "/");
}

}  // namespace

std::string ResolveURL(std::string_view base, std::string_view reference) {
    reference = Trim(reference);
    if (base.empty()) return std::string(reference);

    const Reference from = Split(base);
    Reference to = Split(reference);
    std::string path(to.path);
    if (to.scheme.empty()) {
        to.scheme = from.scheme;
        if (to.authority.empty()) {
            to.authority = from.authority;
            if (path.empty()) {
                path = from.path;
                if (to.query.empty()) to.query = from.query;
            } else if (!path.starts_with('/')) {
                const bool is_root = from.path.empty() && !from.authority.empty();
                path.insert(0, is_root ? "/" : from.path.substr(0, from.path.rfind('/') + 1));
            }
        }
    }
    path = RemoveDotSegments(path);
    return JoinTexts(std::initializer_list<std::string_view>{to.scheme, to.authority, path, to.query, to.fragment}, "");
}

std::string ResolveLink(std::string_view url, std::string_view folder_url, std::string_view link) {
    return ResolveURL(Split(Trim(link)).path.empty() ? url : folder_url, link);
}

}  // namespace tarvel::client
