#include "client/gui/editors/sites/DownloaderExport.h"

#include <fmt/format.h>

#include "client/core/URLs.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/URLTools.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

template <class T>
void AddOnce(std::vector<T>& list, const T& item) {
    if (!Contains(list, item)) list.push_back(item);
}

// A definition whose example is no URL, or leads to no parser, only adds nothing.
template <class Work>
void IgnoreBadExample(const Work& work) {
    try {
        work();
    } catch (const ParseException&) {
    }
}

std::vector<std::string> GetExampleURLs(const std::vector<GUGPtr>& gugs, const NetworkDomainManager& domains) {
    std::vector<std::string> urls;
    for (const GUGPtr& gug : gugs)
        IgnoreBadExample([&] { std::ranges::move(gug->GetExampleURLs(domains), std::back_inserter(urls)); });
    return urls;
}

}  // namespace

std::vector<GUGPtr> WithNestedMembers(std::vector<GUGPtr> gugs, const NetworkDomainManager& domains) {
    const std::vector<GUGPtr> available = domains.GetGUGs();
    for (size_t i = 0; i < gugs.size(); ++i) {  // the list grows meanwhile
        const auto nested = std::dynamic_pointer_cast<const NestedGalleryURLGenerator>(gugs[i]);
        if (!nested) continue;
        for (const GUGPtr& gug : available) {
            if (Contains(nested->gug_keys_and_names, gug->GetGUGKeyAndName()) && gug->IsFunctional(domains))
                AddOnce(gugs, gug);
        }
    }
    return gugs;
}

std::set<std::string> GetExampleDomains(const std::vector<GUGPtr>& gugs, const NetworkDomainManager& domains) {
    std::set<std::string> found;
    for (const std::string& url : GetExampleURLs(gugs, domains))
        IgnoreBadExample([&] { found.insert(ConvertURLIntoDomain(url)); });
    return found;
}

std::vector<URLClassPtr> FindURLClassesOfGUGs(const std::vector<GUGPtr>& gugs, const NetworkDomainManager& domains) {
    std::vector<URLClassPtr> found;
    std::set<std::string> sites;
    for (const std::string& url : GetExampleURLs(gugs, domains)) {
        IgnoreBadExample([&] {
            if (const URLClassPtr url_class = domains.GetURLClass(url)) {
                AddOnce(found, url_class);
                sites.insert(ConvertURLIntoSecondLevelDomain(url));
            }
        });
    }
    for (const URLClassPtr& url_class : domains.GetURLClasses()) {
        if (url_class->url_type != URL_TYPE_POST && url_class->url_type != URL_TYPE_FILE) continue;
        IgnoreBadExample([&] {
            if (sites.contains(ConvertURLIntoSecondLevelDomain(url_class->example_url))) AddOnce(found, url_class);
        });
    }
    return found;
}

DownloaderObjects WithAPIClassesAndParsers(std::vector<URLClassPtr> url_classes, const NetworkDomainManager& domains) {
    const auto api_pairs = ConvertURLClassesIntoAPIPairs(domains.GetURLClasses());
    const std::map<URLClassPtr, URLClassPtr> api_classes(api_pairs.begin(), api_pairs.end());
    for (size_t i = 0; i < url_classes.size(); ++i) {  // the list grows meanwhile
        if (const auto link = api_classes.find(url_classes[i]); link != api_classes.end())
            AddOnce(url_classes, link->second);
    }

    std::vector<PageParserPtr> parsers;
    for (const URLClassPtr& url_class : url_classes) {
        IgnoreBadExample([&] {
            if (domains.GetURLParseCapability(url_class->example_url).can_parse)
                AddOnce(parsers, domains.GetURLToFetchAndParser(url_class->example_url).second);
        });
    }
    return {.url_classes = std::move(url_classes), .parsers = std::move(parsers)};
}

std::vector<DomainMetadataPackagePtr> FindShareableMetadata(const std::set<std::string>& wanted_domains,
                                                            const std::set<std::string>& already_covered,
                                                            const NetworkDomainManager& domains,
                                                            const NetworkBandwidthManager& bandwidth,
                                                            const MayShareSecret& may_share_secret) {
    std::set<std::string> applicable;
    for (const std::string& wanted : wanted_domains) {
        for (const std::string& domain : ConvertDomainIntoAllApplicableDomains(wanted)) {
            if (!already_covered.contains(domain)) applicable.insert(domain);
        }
    }

    std::vector<DomainMetadataPackagePtr> found;
    for (const std::string& domain : applicable) {
        const NetworkContext context(NETWORK_CONTEXT_DOMAIN, domain);
        const BandwidthRulesPtr rules = bandwidth.HasRules(context) ? bandwidth.GetRules(context) : nullptr;

        ShareableHeaders headers;
        if (domains.HasCustomHeaders(context)) headers = domains.GetShareableCustomHeaders(context);
        std::erase_if(headers, [&](const ShareableHeader& header) {
            return CarriesCredentials(header.name) && !may_share_secret(domain, header.name);
        });
        if (!rules && headers.empty()) continue;
        found.push_back(std::make_shared<DomainMetadataPackage>(
            domain, headers.empty() ? std::nullopt : std::optional(headers), rules));
    }
    return found;
}

}  // namespace tarvel::client
