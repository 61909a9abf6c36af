#pragma once

#include <memory>

#include "client/downloader/domains/GalleryURLGenerator.h"
#include "tests/support/web/TestSite.h"

namespace tarvel::client {
class ClientOptions;
class NetworkBandwidthManager;
class NetworkDomainManager;
class SimpleDownloaderParsingFormula;
}  // namespace tarvel::client

namespace tarvel::test {

// Teaches a domain manager the site: the generator "test site search", and linked URL classes and parsers for its
// galleries, posts, threads and files. Returns the generator's key and name.
client::GUGKeyAndName AddTestSiteDefinitions(client::NetworkDomainManager& domains, const TestSite& site);

// Finds the target of every link on a page.
std::shared_ptr<const client::SimpleDownloaderParsingFormula> MakeAllLinksFormula();

// Lets requests, gallery pages and checks follow each other at once.
void RemoveWaits(client::ClientOptions& options, client::NetworkBandwidthManager& bandwidth);

}  // namespace tarvel::test
