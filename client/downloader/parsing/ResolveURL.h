#pragma once

#include <string>
#include <string_view>

namespace tarvel::client {

// Resolves a link against the URL of the page that holds it (RFC 3986, section 5.2). White space around the link is
// dropped, as browsers do; nothing is encoded or decoded. It never fails: "mailto:x" is returned as it is.
std::string ResolveURL(std::string_view base, std::string_view reference);

// The same for a page that may have been redirected from `url` into the folder `folder_url` ("/a" to "/a/"). Only the
// paths of links begin there: a link to the page itself, or to its query, keeps the URL by which it is known.
std::string ResolveLink(std::string_view url, std::string_view folder_url, std::string_view link);

}  // namespace tarvel::client
