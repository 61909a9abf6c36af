#pragma once

#include <memory>
#include <vector>

#include "client/downloader/domains/NetworkDomainManager.h"

// What the downloader of a new library begins with. The definitions are read from static/default at each call; a
// missing folder or a damaged file only leaves its definitions out.
namespace tarvel::client {

class NetworkBandwidthManager;
class SimpleDownloaderParsingFormula;

std::vector<GUGPtr> GetDefaultGUGs();  // of both kinds
std::vector<std::shared_ptr<const GalleryURLGenerator>> GetDefaultSingleGUGs();
std::vector<std::shared_ptr<const NestedGalleryURLGenerator>> GetDefaultNGUGs();
std::vector<URLClassPtr> GetDefaultURLClasses();
std::vector<PageParserPtr> GetDefaultParsers();
std::vector<std::shared_ptr<SimpleDownloaderParsingFormula>> GetDefaultSimpleDownloaderFormulae();

void SetDefaultBandwidthManagerRules(NetworkBandwidthManager& manager);
// What the sites of the default downloaders ask of programs. Sites that have rules keep theirs.
void AddSiteBandwidthRules(NetworkBandwidthManager& manager);
void SetDefaultDomainManagerData(NetworkDomainManager& manager);

}  // namespace tarvel::client
