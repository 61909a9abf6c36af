#pragma once

#include <map>
#include <memory>
#include <set>

#include "client/core/stored/StoredManager.h"
#include "client/downloader/domains/CustomHeaders.h"
#include "client/downloader/domains/DomainMetadataPackage.h"
#include "client/downloader/domains/GalleryURLGenerator.h"
#include "client/downloader/domains/URLClass.h"
#include "foundation/base/Snapshot.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

class ClientOptions;
class DomainValidationPopupProcess;
class PageParser;
struct DomainDefinitions;
struct TagImportOptions;

using PageParserPtr = std::shared_ptr<const PageParser>;
using URLClassKeysToParserKeys = std::map<Bytes, std::optional<Bytes>>;

struct URLParseCapability {
    URLType url_type = URL_TYPE_UNKNOWN;
    std::string match_name;
    bool can_parse = false;
};

struct DefaultTagImportOptions {
    std::shared_ptr<const TagImportOptions> file_posts;
    std::shared_ptr<const TagImportOptions> watchables;
    std::map<Bytes, std::shared_ptr<const TagImportOptions>> by_url_class_key;
};

// The registry of downloader definitions (gallery URL generators, URL classes, parsers, and the links between the last
// two) and of custom headers. Answers what the downloader asks about a URL.
//
// Thread-safe. Readers work on an immutable snapshot and never wait; each change is atomic and marks the manager dirty.
// The definitions that it takes and hands out are shared and const.
class NetworkDomainManager
    : public Serialisable<NetworkDomainManager, SERIALISABLE_TYPE_NETWORK_DOMAIN_MANAGER, 6, StoredManager> {
public:
    NetworkDomainManager();  // without definitions
    ~NetworkDomainManager() override;

    // Rebuilds the caches. Loading and every change do that too.
    void Initialise();

    // ---- URLs. All throw URLClassException for a URL without scheme or host.

    URLClassPtr GetURLClass(std::string_view url) const;  // null when none fits
    std::string NormaliseURL(std::string_view url) const;
    // Follows API links. Throws URLClassException when they lead to no parser.
    std::pair<std::string, PageParserPtr> GetURLToFetchAndParser(std::string_view url) const;
    URLParseCapability GetURLParseCapability(std::string_view url) const;
    bool ShouldAssociateURLWithFiles(std::string_view url) const;
    bool URLCanReferToMultipleFiles(std::string_view url) const;
    bool URLDefinitelyRefersToOneFile(std::string_view url) const;
    std::set<std::string> GetSearchURLs(const std::string& url) const;  // the spellings that may be stored
    // (class name, URL) of at most ten URLs whose class is displayed. Skips what is no URL.
    std::vector<std::pair<std::string, std::string>> ConvertURLsToMediaViewerTuples(
        const std::vector<std::string>& urls) const;

    // ---- default tag import options; never null

    std::shared_ptr<const TagImportOptions> GetDefaultTagImportOptionsForURL(std::string_view url) const;
    std::shared_ptr<TagImportOptions> GetDefaultTagImportOptionsForPosts() const;  // a copy
    DefaultTagImportOptions GetDefaultTagImportOptions() const;
    void SetDefaultTagImportOptions(DefaultTagImportOptions options);

    // ---- gallery URL generators

    std::vector<GUGPtr> GetGUGs() const;
    GUGPtr GetGUG(const GUGKeyAndName& key_and_name) const;  // by key, else by name, else null
    std::string GetInitialSearchText(const GUGKeyAndName& key_and_name) const;
    void SetGUGs(std::vector<GUGPtr> gugs);         // new ones are displayed
    void AddGUGs(const std::vector<GUGPtr>& gugs);  // under names that are free
    void DeleteGUGs(const std::set<std::string>& names);
    std::set<Bytes> GetGUGKeysToDisplay() const;
    void SetGUGKeysToDisplay(std::set<Bytes> keys);
    // The generator that new pages and subscriptions begin with is an option.
    static GUGKeyAndName GetDefaultGUGKeyAndName(const ClientOptions& options);
    static void SetDefaultGUGKeyAndName(ClientOptions& options, const GUGKeyAndName& key_and_name);

    // ---- URL classes and parsers, both sorted by name

    std::vector<URLClassPtr> GetURLClasses() const;
    void SetURLClasses(std::vector<URLClassPtr> url_classes);  // new post URL classes are displayed
    void AddURLClasses(const std::vector<URLClassPtr>& url_classes);
    std::set<Bytes> GetURLClassKeysToDisplay() const;
    void SetURLClassKeysToDisplay(std::set<Bytes> keys);

    std::vector<PageParserPtr> GetParsers() const;
    PageParserPtr GetParser(const std::string& name) const;  // null when there is none
    std::vector<std::string> GetParserNamespaces() const;
    void SetParsers(std::vector<PageParserPtr> parsers);
    void AddParsers(const std::vector<PageParserPtr>& parsers);

    URLClassKeysToParserKeys GetURLClassKeysToParserKeys() const;
    void SetURLClassKeysToParserKeys(URLClassKeysToParserKeys links);
    void OverwriteParserLink(const URLClass& url_class, const PageParser& parser);
    void TryToLinkURLClassesAndParsers();
    // Returns only the new links: of parsable classes without a link that fit a parser's example URL.
    static URLClassKeysToParserKeys STATICLinkURLClassesAndParsers(std::vector<URLClassPtr> url_classes,
                                                                   std::vector<PageParserPtr> parsers,
                                                                   const URLClassKeysToParserKeys& existing_links);

    // ---- shared and default definitions

    // Adds the new ones under new keys, renames the classes that they replace, and links what came together. A class
    // that has a parser gives it up for a new one only.
    void AutoAddURLClassesAndParsers(const std::vector<URLClassPtr>& new_url_classes,
                                     const std::vector<URLClassPtr>& duplicate_url_classes,
                                     const std::vector<PageParserPtr>& new_parsers,
                                     const std::vector<PageParserPtr>& duplicate_parsers = {});
    void OverwriteDefaultGUGs(const std::set<std::string>& names);
    void OverwriteDefaultURLClasses(const std::set<std::string>& names);
    void OverwriteDefaultParsers(const std::set<std::string>& names);
    // Names, keys and examples do not count. An existing parser that is found takes over the example URLs.
    bool AlreadyHaveExactlyThisGUG(const GUGBase& gug) const;
    bool AlreadyHaveExactlyThisURLClass(const URLClass& url_class) const;
    bool AlreadyHaveExactlyThisParser(const PageParser& parser);

    // ---- custom headers

    HeaderMap GetHeaders(const NetworkContexts& contexts) const;  // the approved ones; a later context's wins
    bool IsValid(const NetworkContexts& contexts) const;          // none of them waits for the user's answer
    bool CanValidateInPopup(const NetworkContexts&) const { return true; }
    std::shared_ptr<DomainValidationPopupProcess> GenerateValidationPopupProcess(const NetworkContexts& contexts,
                                                                                 Publisher& publisher);
    void SetHeaderValidation(const NetworkContext& context, const std::string& name, HeaderApproval approval);
    NetworkContextsToCustomHeaderDicts GetNetworkContextsToCustomHeaderDicts() const;
    void SetNetworkContextsToCustomHeaderDicts(NetworkContextsToCustomHeaderDicts headers);
    bool HasCustomHeaders(const NetworkContext& context) const;
    ShareableHeaders GetShareableCustomHeaders(const NetworkContext& context) const;
    bool AlreadyHaveExactlyTheseHeaders(const NetworkContext& context, const ShareableHeaders& headers) const;
    void AutoAddDomainMetadatas(const std::vector<DomainMetadataPackagePtr>& packages, bool approved = false);

protected:
    JsonValue GetSerialisableInfo() const override;
    void DoInitialiseFromSerialisableInfo(const JsonValue& info) override;
    std::pair<int, JsonValue> UpdateSerialisableInfo(int version, JsonValue old_info) override;

private:
    // Calls `change` with a copy of the state, and publishes the copy.
    template <class Function>
    void Change(const Function& change);

    Snapshot<DomainDefinitions> state_;
    Mutex change_lock_;  // one change at a time
};

}  // namespace tarvel::client
