#include "client/downloader/domains/DefaultDefinitions.h"

#include "client/core/stored/DefaultObjects.h"
#include "client/downloader/domains/ContactHeaders.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/downloader/parsing/SimpleDownloaderParsingFormula.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr int64_t MIB = 1 << 20, GIB = 1 << 30, DAY = 86400;

BandwidthRule Requests(int64_t count, int64_t span) {
    return {BANDWIDTH_TYPE_REQUESTS, span, count};
}
BandwidthRule Data(int64_t bytes, int64_t span) {
    return {BANDWIDTH_TYPE_DATA, span, bytes};
}

template <class T>
std::vector<std::shared_ptr<T>> ReadDefaults(const char* folder, const std::vector<SerialisableType>& types) {
    std::vector<std::shared_ptr<T>> objects;
    for (const SerialisablePtr& object :
         GetDefaultObjectsFromPNGs(GetInstallation().static_dir / "default" / folder, types)) {
        objects.push_back(ExpectSerialisable<T>(object));
    }
    return objects;
}

}  // namespace

std::vector<GUGPtr> GetDefaultGUGs() {
    return ReadDefaults<const GUGBase>(
        "gugs", {SERIALISABLE_TYPE_GALLERY_URL_GENERATOR, SERIALISABLE_TYPE_NESTED_GALLERY_URL_GENERATOR});
}

std::vector<std::shared_ptr<const GalleryURLGenerator>> GetDefaultSingleGUGs() {
    return ReadDefaults<const GalleryURLGenerator>("gugs", {SERIALISABLE_TYPE_GALLERY_URL_GENERATOR});
}

std::vector<std::shared_ptr<const NestedGalleryURLGenerator>> GetDefaultNGUGs() {
    return ReadDefaults<const NestedGalleryURLGenerator>("gugs", {SERIALISABLE_TYPE_NESTED_GALLERY_URL_GENERATOR});
}

std::vector<URLClassPtr> GetDefaultURLClasses() {
    return ReadDefaults<const URLClass>("url_classes", {SERIALISABLE_TYPE_URL_CLASS});
}

std::vector<PageParserPtr> GetDefaultParsers() {
    return ReadDefaults<const PageParser>("parsers", {SERIALISABLE_TYPE_PAGE_PARSER});
}

std::vector<std::shared_ptr<SimpleDownloaderParsingFormula>> GetDefaultSimpleDownloaderFormulae() {
    return ReadDefaults<SimpleDownloaderParsingFormula>("simple_downloader_formulae",
                                                        {SERIALISABLE_TYPE_SIMPLE_DOWNLOADER_PARSE_FORMULA});
}

void SetDefaultBandwidthManagerRules(NetworkBandwidthManager& manager) {
    auto set = [&](const NetworkContext& context, std::set<BandwidthRule> rules) {
        manager.SetRules(context, BandwidthRules(std::move(rules)));
    };
    set(GLOBAL_NETWORK_CONTEXT, {Requests(5, 1), Data(512 * MIB, 60), Data(10 * GIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_DOMAIN), {Requests(1, 1), Data(2 * GIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_TARVEL), {Data(512 * MIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_DOWNLOADER_PAGE), {Requests(200, 300), Data(128 * MIB, 300)});
    set(NetworkContext(NETWORK_CONTEXT_SUBSCRIPTION), {Requests(800, DAY), Data(512 * MIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_WATCHER_PAGE), {Requests(100, 300), Data(128 * MIB, 300)});
    AddSiteBandwidthRules(manager);
}

void AddSiteBandwidthRules(NetworkBandwidthManager& manager) {
    auto add = [&](const char* domain, std::set<BandwidthRule> rules) {
        const NetworkContext site = NetworkContext::STATICGenerateForDomain(domain);
        if (manager.HasRules(site)) return;
        rules.merge(std::set{Requests(1, 1), Data(2 * GIB, DAY)});  // as for any domain, whose rules these replace
        manager.SetRules(site, BandwidthRules(std::move(rules)));
    };
    add("inaturalist.org", {Requests(10000, DAY)});
    add("openverse.org", {Requests(20, 60), Requests(200, DAY)});
    add("wallhaven.cc", {Requests(40, 60)});
}

void SetDefaultDomainManagerData(NetworkDomainManager& manager) {
    NetworkContextsToCustomHeaderDicts headers;
    headers[GLOBAL_NETWORK_CONTEXT]["User-Agent"] = {
        "Mozilla/5.0 (compatible; Tarvel Client)", VALID_APPROVED,
        "This is the default User-Agent identifier for the client for all network connections."};
    manager.SetNetworkContextsToCustomHeaderDicts(std::move(headers));
    AddContactHeaders(manager);

    std::vector<GUGPtr> gugs = GetDefaultGUGs();
    std::set<Bytes> displayed;
    for (const GUGPtr& gug : gugs) {
        if (!HasText(gug->GetName(), "ugoira")) displayed.insert(gug->gug_key);
    }
    manager.SetGUGs(std::move(gugs));
    manager.SetGUGKeysToDisplay(std::move(displayed));

    manager.SetURLClasses(GetDefaultURLClasses());
    manager.SetParsers(GetDefaultParsers());
    manager.TryToLinkURLClassesAndParsers();
}

}  // namespace tarvel::client
