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
    constexpr int64_t MIB = 1 << 20, GIB = 1 << 30, DAY = 86400;
    auto requests = [](int64_t count, int64_t span) { return BandwidthRule{BANDWIDTH_TYPE_REQUESTS, span, count}; };
    auto data = [](int64_t bytes, int64_t span) { return BandwidthRule{BANDWIDTH_TYPE_DATA, span, bytes}; };
    auto set = [&](const NetworkContext& context, std::set<BandwidthRule> rules) {
        manager.SetRules(context, BandwidthRules(std::move(rules)));
    };
    set(GLOBAL_NETWORK_CONTEXT, {requests(5, 1), data(512 * MIB, 60), data(10 * GIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_DOMAIN), {requests(1, 1), data(2 * GIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_TARVEL), {data(512 * MIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_DOWNLOADER_PAGE), {requests(200, 300), data(128 * MIB, 300)});
    set(NetworkContext(NETWORK_CONTEXT_SUBSCRIPTION), {requests(800, DAY), data(512 * MIB, DAY)});
    set(NetworkContext(NETWORK_CONTEXT_WATCHER_PAGE), {requests(100, 300), data(128 * MIB, 300)});

    // What these sites ask of programs, beside the rules of any domain, which theirs replace.
    auto set_site = [&](const char* domain, std::set<BandwidthRule> rules) {
        rules.merge(std::set{requests(1, 1), data(2 * GIB, DAY)});
        set(NetworkContext::STATICGenerateForDomain(domain), std::move(rules));
    };
    set_site("inaturalist.org", {requests(10000, DAY)});
    set_site("openverse.org", {requests(20, 60), requests(200, DAY)});
    set_site("wallhaven.cc", {requests(40, 60)});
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
