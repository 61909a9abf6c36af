#pragma once

#include <functional>

#include "client/gui/editors/sites/DownloaderObjects.h"

namespace tarvel::client {

// Finds what else a downloader needs when a part of it is exported. No windows; thread-safe.

class NetworkBandwidthManager;

// The generators, with the functional members of the nested ones, and of theirs.
std::vector<GUGPtr> WithNestedMembers(std::vector<GUGPtr> gugs, const NetworkDomainManager& domains);

std::set<std::string> GetExampleDomains(const std::vector<GUGPtr>& gugs, const NetworkDomainManager& domains);

// The classes of the generators' example URLs, and the post and file URL classes of the same sites.
std::vector<URLClassPtr> FindURLClassesOfGUGs(const std::vector<GUGPtr>& gugs, const NetworkDomainManager& domains);

// The classes, those that their API links lead to, and the parsers of all of them.
DownloaderObjects WithAPIClassesAndParsers(std::vector<URLClassPtr> url_classes, const NetworkDomainManager& domains);

// Asked for each header that may hold the user's credentials.
using MayShareSecret = std::function<bool(const std::string& domain, const std::string& header_name)>;

// The headers and bandwidth rules of these domains and their parents, sorted by domain.
std::vector<DomainMetadataPackagePtr> FindShareableMetadata(const std::set<std::string>& wanted_domains,
                                                            const std::set<std::string>& already_covered,
                                                            const NetworkDomainManager& domains,
                                                            const NetworkBandwidthManager& bandwidth,
                                                            const MayShareSecret& may_share_secret);

}  // namespace tarvel::client
