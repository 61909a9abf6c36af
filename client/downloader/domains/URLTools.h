#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/core/URLs.h"

// Takes URLs apart and puts them together. The helpers that the database needs as well are in client/core/URLs.h.
namespace tarvel::client {

// scheme://user_info@netloc/path;params?query#fragment. Nothing is decoded, and only the scheme is lower-cased.
struct URLParts {
    std::string scheme = {};
    std::string user_info = {};
    std::string netloc = {};  // host and port
    std::string path = {};
    std::string params = {};  // of the last path segment
    std::string query = {};
    std::string fragment = {};

    static URLParts Split(std::string_view url);  // never fails; absent parts are empty
    std::string Join() const;
};

// Views of the pieces between the separators, empty ones included.
std::vector<std::string_view> SplitAt(std::string_view text, char separator);

std::string RemoveUserInfo(std::string_view url);  // its "user:password@"
// For the log, which people show to others: without what may hold a password or a key. A path stays as it is.
std::string GetLoggableURL(std::string_view url_or_path);
std::string ConvertURLIntoSecondLevelDomain(std::string_view url);
std::string_view RemovePort(std::string_view domain);
bool IsWebURL(std::string_view text);  // whether it begins with "http://" or "https://"
// The domain that a user has typed, or copied from an address bar with more of its URL, in lower case.
std::string GetEnteredDomain(std::string_view text);
// The lines, of which those that hold several web URLs are split. A URL may hold blanks itself.
std::vector<std::string> SplitPastedURLs(const std::vector<std::string>& lines);
// Whether `test_domain` is `domain`, perhaps after one label such as "www" or "www2".
bool DomainEqualsAnotherForgivingWWW(std::string_view test_domain, std::string_view domain);

// Both throw URLClassException for a URL with another scheme.
std::string ConvertHTTPToHTTPS(std::string_view url);
std::string ConvertHTTPSToHTTP(std::string_view url);

using QueryDict = std::map<std::string, std::string>;

// Drops pairs without "="; the last value of a key holds. Keys and values are percent-decoded only where the decoded
// text means the same inside a URL.
QueryDict ConvertQueryTextToDict(std::string_view query_text);
std::string ConvertQueryDictToText(const QueryDict& query);  // sorted by key; encodes nothing
std::string AlphabetiseQueryText(std::string_view query_text);

// The normal form of a URL that has no URL class: its host is in lower case, and its query alphabetised, unless that
// would lose a pair.
std::string NormaliseUnclassifiedURL(std::string_view url);

}  // namespace tarvel::client
