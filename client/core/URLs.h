#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

// What URLs tell without asking the network.

namespace tarvel::client {

// The length of a URL's scheme with its colon, such as 6 for "https:". 0 when it has none.
size_t GetSchemeLength(std::string_view url);

// The network location of a URL, with its port, as it is written. Throws URLClassException when there is none.
std::string ConvertURLIntoDomain(std::string_view url);

// "www.site.example.com": itself, "site.example.com" and "example.com", without forms that begin with "www" unless they
// are wanted. An address of digits stays whole.
std::vector<std::string> ConvertDomainIntoAllApplicableDomains(std::string_view domain, bool discard_www = true);
// Returns the last entry of that list, such as "example.com". Throws URLClassException when the list is empty.
std::string ConvertDomainIntoSecondLevelDomain(std::string_view domain);

// The spellings under which a known URL may be stored: with http and https, with and without "www.", and with and
// without a "/" at the end. Given are the URL and, where there is one, its normal form.
std::set<std::string> GetSearchURLs(std::set<std::string> urls);

}  // namespace tarvel::client
