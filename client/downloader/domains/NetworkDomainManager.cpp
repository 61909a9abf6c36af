#include "client/downloader/domains/NetworkDomainManager.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/import_options/TagImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/domains/DomainDefinitions.h"
#include "client/downloader/domains/DomainValidationPopupProcess.h"
#include "client/downloader/parsing/PageParser.h"
#include "foundation/base/Globals.h"
#include "foundation/base/StableSort.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_EXAMPLES = 100;  // of a parser; one that a stranger made may have a million

// The three kinds of definition, treated alike.
std::shared_ptr<GUGBase> Copy(const GUGBase& gug) {
    return gug.Copy();
}
template <class T>
std::shared_ptr<T> Copy(const T& object) {
    return std::make_shared<T>(object);
}
const Bytes& GetKey(const GUGBase& gug) {
    return gug.gug_key;
}
const Bytes& GetKey(const URLClass& url_class) {
    return url_class.url_class_key;
}
const Bytes& GetKey(const PageParser& parser) {
    return parser.GetParserKey();
}
void SetKey(GUGBase& gug, const Bytes& key) {
    gug.gug_key = key;
}
void SetKey(URLClass& url_class, const Bytes& key) {
    url_class.url_class_key = key;
}
void SetKey(PageParser& parser, const Bytes& key) {
    parser.SetParserKey(key);
}

template <class Pointer>
std::set<std::string> GetNames(const std::vector<Pointer>& objects) {
    std::set<std::string> names;
    for (const Pointer& object : objects) names.insert(object->GetName());
    return names;
}

template <class Pointer>
std::vector<Pointer> WithNewKeys(std::vector<Pointer> objects) {
    for (Pointer& object : objects) {
        auto copy = Copy(*object);
        SetKey(*copy, GenerateKey());
        object = std::move(copy);
    }
    return objects;
}

template <class Pointer>
std::vector<Pointer> AppendUnderFreeNames(std::vector<Pointer> objects, const std::vector<Pointer>& new_objects) {
    std::set<std::string> names = GetNames(objects);
    for (const Pointer& object : new_objects) {
        auto copy = Copy(*object);
        copy->SetNonDupeName(names);
        names.insert(copy->GetName());
        objects.push_back(std::move(copy));
    }
    return objects;
}

template <class Object>
std::string DescribeWithoutKey(const Object& object) {
    auto copy = Copy(object);
    SetKey(*copy, {});
    return copy->DumpToString();
}

// GUGs and parsers do nothing while nothing names them, but a URL class is found by its host.
template <class Object>
void TakeOutOfUse(Object& /*object*/) {}
void TakeOutOfUse(URLClass& url_class) {
    url_class.netloc += ".invalid";
}

// Adds copies, out of use, of those that the defaults of the same names are to replace and that are not the same.
template <class Pointer>
std::vector<Pointer> WithCopiesOfChanged(std::vector<Pointer> objects, const std::vector<Pointer>& defaults,
                                         const std::set<std::string>& names) {
    std::set<std::string> known;
    for (const Pointer& object : defaults) known.insert(DescribeWithoutKey(*object));
    std::vector<Pointer> copies;
    for (const Pointer& object : objects) {
        if (!names.contains(object->GetName()) || known.contains(DescribeWithoutKey(*object))) continue;
        auto copy = Copy(*object);
        copy->SetName(fmt::format("zzz - replaced by an update - {}", object->GetName()));
        TakeOutOfUse(*copy);
        copies.push_back(std::move(copy));
    }
    return AppendUnderFreeNames(std::move(objects), WithNewKeys(std::move(copies)));
}

// A definition that replaces another under the same name takes over its key, and so whatever names that: what the user
// chose for it, the nested GUGs that it belongs to, and the links between URL classes and parsers.
template <class Pointer>
std::vector<Pointer> ReplaceByDefaults(std::vector<Pointer> objects, const std::vector<Pointer>& defaults,
                                       const std::set<std::string>& names) {
    std::map<std::string, Bytes> keys;
    for (const Pointer& object : objects) keys.try_emplace(object->GetName(), GetKey(*object));
    std::erase_if(objects, [&](const Pointer& object) { return names.contains(object->GetName()); });
    for (const Pointer& object : defaults) {
        if (!names.contains(object->GetName())) continue;
        auto copy = Copy(*object);
        SetKey(*copy, keys.try_emplace(object->GetName(), GenerateKey()).first->second);
        objects.push_back(std::move(copy));
    }
    return objects;
}

constexpr std::string_view SUPERSEDED_PREFIX = "zzz - renamed due to auto-import - ";

bool Replaces(const URLClass& added, const URLClass& existing) {
    return added.Matches(existing.example_url) && existing.Matches(added.example_url);
}

// Renames each class that a new one replaces, and gives it the example of the new one: a longer example of its own
// would keep it in front.
std::vector<URLClassPtr> RenameSuperseded(std::vector<URLClassPtr> existing, const std::vector<URLClassPtr>& added) {
    std::set<std::string> names = GetNames(existing);
    for (URLClassPtr& url_class : existing) {
        const auto successor =
            std::ranges::find_if(added, [&](const URLClassPtr& other) { return Replaces(*other, *url_class); });
        if (successor == added.end()) continue;
        auto renamed = Copy(*url_class);
        renamed->example_url = (*successor)->example_url;
        if (!renamed->GetName().starts_with(SUPERSEDED_PREFIX)) {
            renamed->SetName(GetNonDupeName(fmt::format("{}{}", SUPERSEDED_PREFIX, url_class->GetName()), names));
            names.insert(renamed->GetName());
        }
        url_class = std::move(renamed);
    }
    return existing;
}

// Tag import options belong to the class at the end of the API links. Where that is another class than before, it gets
// the options of the earlier one, unless it has its own.
void KeepTagImportOptions(DomainDefinitions& state, const DomainDefinitions& before) {
    const auto find_last_key = [](const DomainDefinitions& definitions, const std::string& url) {
        try {
            return definitions.FollowAPILinks(url).second->url_class_key;
        } catch (const URLClassException&) {
            return Bytes();
        }
    };
    const auto& old_options = before.tag_import_options.by_url_class_key;
    for (const URLClassPtr& url_class : state.url_classes) {
        const auto chosen = old_options.find(find_last_key(before, url_class->example_url));
        if (chosen == old_options.end()) continue;
        const Bytes key = find_last_key(state, url_class->example_url);
        if (!key.empty()) state.tag_import_options.by_url_class_key.try_emplace(key, chosen->second);
    }
}

// A new class that no parser fits takes over that of the class which it replaces, as the user may have chosen it. An
// API needs another one than the site's pages.
void KeepParsers(DomainDefinitions& state, const DomainDefinitions& before, const std::vector<URLClassPtr>& added) {
    for (const URLClassPtr& url_class : added) {
        if (url_class->UsesAPIURL() || !url_class->IsParsable() || state.GetLinkedParser(*url_class)) continue;
        const auto replaced = std::ranges::find_if(before.url_classes, [&](const URLClassPtr& existing) {
            return before.GetLinkedParser(*existing) && Replaces(*url_class, *existing);
        });
        if (replaced == before.url_classes.end()) continue;
        state.links[url_class->url_class_key] = before.links.at((*replaced)->url_class_key);
    }
}

// Names, keys and examples do not count. Null when there is none.
PageParserPtr FindSameParser(const std::vector<PageParserPtr>& parsers, const PageParser& parser) {
    const std::string wanted = parser.DumpToString();
    const auto found = std::ranges::find_if(parsers, [&](const PageParserPtr& existing) {
        PageParser copy = *existing;
        copy.SetName(parser.GetName());
        copy.SetParserKey(parser.GetParserKey());
        copy.SetExampleURLs(parser.GetExampleURLs());
        copy.SetExampleParsingContext(parser.GetExampleParsingContext());
        return copy.DumpToString() == wanted;
    });
    return found == parsers.end() ? nullptr : *found;
}

template <class Visit>
void ForEachHeader(const DomainDefinitions& state, const NetworkContexts& contexts, const Visit& visit) {
    for (const NetworkContext& context : contexts) {
        auto dict = state.headers.find(context);
        if (dict == state.headers.end()) continue;
        for (const auto& [name, header] : dict->second) visit(context, name, header);
    }
}

}  // namespace

NetworkDomainManager::NetworkDomainManager() : state_(std::make_shared<DomainDefinitions>()) {}

NetworkDomainManager::~NetworkDomainManager() = default;

template <class Function>
void NetworkDomainManager::Change(const Function& change) {
    Lock lock(change_lock_);
    auto state = std::make_shared<DomainDefinitions>(*state_.Load());
    change(*state);
    state_.Store(std::move(state));
    SetDirty();
}

// ---- URLs

URLClassPtr NetworkDomainManager::GetURLClass(std::string_view url) const {
    return state_.Load()->GetURLClass(url);
}

std::string NetworkDomainManager::NormaliseURL(std::string_view url) const {
    URLClassPtr url_class = GetURLClass(url);
    return url_class ? url_class->Normalise(url) : NormaliseUnclassifiedURL(url);
}

std::pair<std::string, PageParserPtr> NetworkDomainManager::GetURLToFetchAndParser(std::string_view url) const {
    auto state = state_.Load();
    std::string url_to_fetch;
    URLClassPtr url_class;
    try {
        std::tie(url_to_fetch, url_class) = state->FollowAPILinks(url);
    } catch (const URLClassException& e) {
        throw URLClassException(fmt::format("Could not find a parser for {}!\n\n{}", url, e.what()));
    }
    PageParserPtr parser = state->GetLinkedParser(*url_class);
    if (!parser)
        throw URLClassException(fmt::format("Could not find a parser for {} URL Class!", url_class->GetName()));

    if (TG::network_report_mode) {
        ShowText(fmt::format("request for URL to fetch and parser: {} ({}) -> {} ({}): {}", url,
                             state->GetURLClass(url)->GetName(), url_to_fetch, url_class->GetName(),
                             parser->GetName()));
    }
    return {std::move(url_to_fetch), std::move(parser)};
}

URLParseCapability NetworkDomainManager::GetURLParseCapability(std::string_view url) const {
    auto state = state_.Load();
    URLClassPtr url_class = state->GetURLClass(url);
    if (!url_class) return {URL_TYPE_UNKNOWN, "unknown url", false};
    URLParseCapability capability{url_class->url_type, url_class->GetName(), false};
    try {
        capability.can_parse = state->GetLinkedParser(*state->FollowAPILinks(url).second) != nullptr;
    } catch (const URLClassException&) {
        // Broken API links lead to no parser.
    }
    return capability;
}

bool NetworkDomainManager::ShouldAssociateURLWithFiles(std::string_view url) const {
    URLClassPtr url_class = GetURLClass(url);
    return !url_class || url_class->ShouldAssociateWithFiles();
}

bool NetworkDomainManager::URLCanReferToMultipleFiles(std::string_view url) const {
    URLClassPtr url_class = GetURLClass(url);
    return url_class && url_class->CanReferToMultipleFiles();
}

bool NetworkDomainManager::URLDefinitelyRefersToOneFile(std::string_view url) const {
    URLClassPtr url_class = GetURLClass(url);
    return url_class && url_class->RefersToOneFile();
}

std::set<std::string> NetworkDomainManager::GetSearchURLs(const std::string& url) const {
    return client::GetSearchURLs({url, NormaliseURL(url)});
}

std::vector<std::pair<std::string, std::string>> NetworkDomainManager::ConvertURLsToMediaViewerTuples(
    const std::vector<std::string>& urls) const {
    auto state = state_.Load();
    std::vector<std::pair<std::string, std::string>> tuples;
    for (const std::string& url : urls) {
        try {
            URLClassPtr url_class = state->GetURLClass(url);
            if (!url_class || !state->url_class_keys_to_display.contains(url_class->url_class_key)) continue;
            tuples.emplace_back(url_class->GetName(), url);
            if (tuples.size() == 10) break;
        } catch (const URLClassException&) {
            // Users can store any text as a file's URL.
        }
    }
    std::ranges::sort(tuples);
    return tuples;
}

// ---- default tag import options

std::shared_ptr<const TagImportOptions> NetworkDomainManager::GetDefaultTagImportOptionsForURL(
    std::string_view url) const {
    auto state = state_.Load();
    const DefaultTagImportOptions& defaults = state->tag_import_options;
    URLClassPtr url_class = state->GetURLClass(url);
    if (!url_class || !(url_class->IsPostURL() || url_class->IsWatchableURL())) return defaults.file_posts;
    const bool is_watchable = url_class->IsWatchableURL();  // its API URL may belong to a gallery
    try {
        url_class = state->FollowAPILinks(url).second;
    } catch (const URLClassException&) {
        return defaults.file_posts;
    }
    auto own = defaults.by_url_class_key.find(url_class->url_class_key);
    if (own != defaults.by_url_class_key.end()) return own->second;
    return is_watchable ? defaults.watchables : defaults.file_posts;
}

std::shared_ptr<TagImportOptions> NetworkDomainManager::GetDefaultTagImportOptionsForPosts() const {
    return Copy(*state_.Load()->tag_import_options.file_posts);
}

DefaultTagImportOptions NetworkDomainManager::GetDefaultTagImportOptions() const {
    return state_.Load()->tag_import_options;
}

void NetworkDomainManager::SetDefaultTagImportOptions(DefaultTagImportOptions options) {
    Change([&](DomainDefinitions& state) { state.tag_import_options = std::move(options); });
}

// ---- gallery URL generators

std::vector<GUGPtr> NetworkDomainManager::GetGUGs() const {
    return state_.Load()->gugs;
}

GUGPtr NetworkDomainManager::GetGUG(const GUGKeyAndName& key_and_name) const {
    return FindGUG(state_.Load()->gugs, key_and_name);
}

std::string NetworkDomainManager::GetInitialSearchText(const GUGKeyAndName& key_and_name) const {
    GUGPtr gug = GetGUG(key_and_name);
    return gug ? gug->GetInitialSearchText() : "unknown downloader";
}

void NetworkDomainManager::SetGUGs(std::vector<GUGPtr> gugs) {
    Change([&](DomainDefinitions& state) { state.SetGUGs(std::move(gugs)); });
}

void NetworkDomainManager::AddGUGs(const std::vector<GUGPtr>& gugs) {
    Change([&](DomainDefinitions& state) { state.SetGUGs(AppendUnderFreeNames(state.gugs, gugs)); });
}

void NetworkDomainManager::DeleteGUGs(const std::set<std::string>& names) {
    Change([&](DomainDefinitions& state) {
        std::erase_if(state.gugs, [&](const GUGPtr& gug) { return names.contains(gug->GetName()); });
    });
}

std::set<Bytes> NetworkDomainManager::GetGUGKeysToDisplay() const {
    return state_.Load()->gug_keys_to_display;
}

void NetworkDomainManager::SetGUGKeysToDisplay(std::set<Bytes> keys) {
    Change([&](DomainDefinitions& state) { state.gug_keys_to_display = std::move(keys); });
}

GUGKeyAndName NetworkDomainManager::GetDefaultGUGKeyAndName(const ClientOptions& options) {
    return {options.GetKey("default_gug_key"), options.GetString("default_gug_name")};
}

void NetworkDomainManager::SetDefaultGUGKeyAndName(ClientOptions& options, const GUGKeyAndName& key_and_name) {
    options.SetKey("default_gug_key", key_and_name.first);
    options.SetString("default_gug_name", key_and_name.second);
}

// ---- URL classes and parsers

std::vector<URLClassPtr> NetworkDomainManager::GetURLClasses() const {
    return state_.Load()->url_classes;
}

void NetworkDomainManager::SetURLClasses(std::vector<URLClassPtr> url_classes) {
    Change([&](DomainDefinitions& state) { state.SetURLClasses(std::move(url_classes)); });
}

void NetworkDomainManager::AddURLClasses(const std::vector<URLClassPtr>& url_classes) {
    Change(
        [&](DomainDefinitions& state) { state.SetURLClasses(AppendUnderFreeNames(state.url_classes, url_classes)); });
}

std::set<Bytes> NetworkDomainManager::GetURLClassKeysToDisplay() const {
    return state_.Load()->url_class_keys_to_display;
}

void NetworkDomainManager::SetURLClassKeysToDisplay(std::set<Bytes> keys) {
    Change([&](DomainDefinitions& state) { state.url_class_keys_to_display = std::move(keys); });
}

std::vector<PageParserPtr> NetworkDomainManager::GetParsers() const {
    return state_.Load()->parsers;
}

PageParserPtr NetworkDomainManager::GetParser(const std::string& name) const {
    auto state = state_.Load();
    auto found = std::ranges::find(state->parsers, name, &PageParser::GetName);
    return found == state->parsers.end() ? nullptr : *found;
}

std::vector<std::string> NetworkDomainManager::GetParserNamespaces() const {
    return state_.Load()->parser_namespaces;
}

void NetworkDomainManager::SetParsers(std::vector<PageParserPtr> parsers) {
    Change([&](DomainDefinitions& state) { state.SetParsers(std::move(parsers)); });
}

void NetworkDomainManager::AddParsers(const std::vector<PageParserPtr>& parsers) {
    Change([&](DomainDefinitions& state) { state.SetParsers(AppendUnderFreeNames(state.parsers, parsers)); });
}

URLClassKeysToParserKeys NetworkDomainManager::GetURLClassKeysToParserKeys() const {
    return state_.Load()->links;
}

void NetworkDomainManager::SetURLClassKeysToParserKeys(URLClassKeysToParserKeys links) {
    Change([&](DomainDefinitions& state) { state.links = std::move(links); });
}

void NetworkDomainManager::OverwriteParserLink(const URLClass& url_class, const PageParser& parser) {
    Change([&](DomainDefinitions& state) { state.links[url_class.url_class_key] = parser.GetParserKey(); });
}

void NetworkDomainManager::TryToLinkURLClassesAndParsers() {
    Change([](DomainDefinitions& state) {
        state.AddLinks(STATICLinkURLClassesAndParsers(state.url_classes, state.parsers, state.links));
    });
}

URLClassKeysToParserKeys NetworkDomainManager::STATICLinkURLClassesAndParsers(
    std::vector<URLClassPtr> url_classes, std::vector<PageParserPtr> parsers,
    const URLClassKeysToParserKeys& existing_links) {
    SortURLClassesByDescendingComplexity(url_classes);
    StableSort(parsers, [](const auto& a, const auto& b) { return a->GetName() < b->GetName(); });

    std::set<Bytes> taken;
    for (const auto& [url_class, api_class] : ConvertURLClassesIntoAPIPairs(url_classes)) {
        taken.insert(url_class->url_class_key);
    }
    for (const auto& [url_class_key, parser_key] : existing_links) {
        if (parser_key) taken.insert(url_class_key);
    }

    URLClassKeysToParserKeys links;
    for (const PageParserPtr& parser : parsers) {
        const std::vector<std::string>& example_urls = parser->GetExampleURLs();
        for (size_t i = 0; i < std::min(example_urls.size(), MAX_EXAMPLES); ++i) {
            DissectedURL url(example_urls[i]);
            auto first = std::ranges::find_if(url_classes, [&](auto& url_class) { return url_class->Matches(url); });
            if (first == url_classes.end() || !(*first)->IsParsable()) continue;
            if (taken.insert((*first)->url_class_key).second) links[(*first)->url_class_key] = parser->GetParserKey();
        }
    }
    return links;
}

// ---- shared and default definitions

void NetworkDomainManager::AutoAddURLClassesAndParsers(const std::vector<URLClassPtr>& new_url_classes,
                                                       const std::vector<URLClassPtr>& duplicate_url_classes,
                                                       const std::vector<PageParserPtr>& new_parsers,
                                                       const std::vector<PageParserPtr>& duplicate_parsers) {
    const std::vector<URLClassPtr> url_classes = WithNewKeys(new_url_classes);
    const std::vector<PageParserPtr> parsers = WithNewKeys(new_parsers);
    Change([&](DomainDefinitions& state) {
        std::vector<PageParserPtr> known_parsers;
        for (const PageParserPtr& duplicate : duplicate_parsers) {
            const PageParserPtr existing = FindSameParser(state.parsers, *duplicate);
            if (!existing) continue;
            auto known = Copy(*duplicate);  // which has the examples that it came with
            known->SetParserKey(existing->GetParserKey());
            known_parsers.push_back(std::move(known));
        }
        const DomainDefinitions before = state;
        state.SetURLClasses(AppendUnderFreeNames(RenameSuperseded(state.url_classes, url_classes), url_classes));
        KeepTagImportOptions(state, before);
        state.SetParsers(AppendUnderFreeNames(state.parsers, parsers));

        std::vector<URLClassPtr> to_link = url_classes;
        for (const URLClassPtr& duplicate : duplicate_url_classes) {
            try {
                if (URLClassPtr existing = state.GetURLClass(duplicate->example_url)) to_link.push_back(existing);
            } catch (const URLClassException&) {
                // An example that is no URL fits no class.
            }
        }
        state.AddLinks(STATICLinkURLClassesAndParsers(to_link, parsers, {}));
        state.AddLinks(STATICLinkURLClassesAndParsers(to_link, known_parsers, state.links));
        state.AddLinks(STATICLinkURLClassesAndParsers(state.url_classes, state.parsers, state.links));
        KeepParsers(state, before, url_classes);
    });
}

void NetworkDomainManager::OverwriteDefaultGUGs(const std::set<std::string>& names) {
    auto defaults = GetDefaultGUGs();
    Change([&](DomainDefinitions& state) {
        state.gugs = WithCopiesOfChanged(std::move(state.gugs), defaults, names);
        state.SetGUGs(ReplaceByDefaults(state.gugs, defaults, names));
    });
}

void NetworkDomainManager::OverwriteDefaultURLClasses(const std::set<std::string>& names) {
    auto defaults = GetDefaultURLClasses();
    Change([&](DomainDefinitions& state) {
        const DomainDefinitions before = state;
        state.url_classes = WithCopiesOfChanged(std::move(state.url_classes), defaults, names);
        state.SetURLClasses(ReplaceByDefaults(state.url_classes, defaults, names));
        KeepTagImportOptions(state, before);
    });
}

void NetworkDomainManager::OverwriteDefaultParsers(const std::set<std::string>& names) {
    auto defaults = GetDefaultParsers();
    const std::set<std::string> default_url_classes = GetNames(GetDefaultURLClasses());
    Change([&](DomainDefinitions& state) {
        for (const URLClassPtr& url_class : state.url_classes) {
            const PageParserPtr parser = state.GetLinkedParser(*url_class);
            if (parser && names.contains(parser->GetName()) && default_url_classes.contains(url_class->GetName())) {
                state.links.erase(url_class->url_class_key);  // an example URL of today's parser leads to it
            }
        }
        auto parsers = WithCopiesOfChanged(state.parsers, defaults, names);
        state.SetParsers(ReplaceByDefaults(std::move(parsers), defaults, names));
    });
}

bool NetworkDomainManager::AlreadyHaveExactlyThisGUG(const GUGBase& gug) const {
    std::string wanted = gug.DumpToString();
    return std::ranges::any_of(GetGUGs(), [&](const GUGPtr& existing) {
        auto copy = existing->Copy();
        copy->SetGUGKeyAndName(gug.GetGUGKeyAndName());
        return copy->DumpToString() == wanted;
    });
}

bool NetworkDomainManager::AlreadyHaveExactlyThisURLClass(const URLClass& url_class) const {
    std::string wanted = url_class.DumpToString();
    return std::ranges::any_of(GetURLClasses(), [&](const URLClassPtr& existing) {
        URLClass copy = *existing;
        copy.SetName(url_class.GetName());
        copy.url_class_key = url_class.url_class_key;
        copy.example_url = url_class.example_url;
        return copy.DumpToString() == wanted;
    });
}

bool NetworkDomainManager::AlreadyHaveExactlyThisParser(const PageParser& parser) {
    const PageParserPtr duplicate = FindSameParser(GetParsers(), parser);
    if (!duplicate) return false;

    std::vector<std::string> urls = duplicate->GetExampleURLs();
    for (const std::string& url : parser.GetExampleURLs()) {
        if (urls.size() >= MAX_EXAMPLES) break;
        if (!Contains(urls, url)) urls.push_back(url);
    }
    auto extended = Copy(*duplicate);
    extended->SetExampleURLs(std::move(urls));
    Change([&](DomainDefinitions& state) {
        std::ranges::replace(state.parsers, duplicate, PageParserPtr(extended));
        state.RecalcCache();
    });
    return true;
}

// ---- custom headers

HeaderMap NetworkDomainManager::GetHeaders(const NetworkContexts& contexts) const {
    HeaderMap result;
    ForEachHeader(*state_.Load(), contexts, [&](auto&, const std::string& name, const CustomHeader& header) {
        if (header.approval == VALID_APPROVED) result[name] = header.value;
    });
    return result;
}

bool NetworkDomainManager::IsValid(const NetworkContexts& contexts) const {
    bool valid = true;
    ForEachHeader(*state_.Load(), contexts, [&](auto&, auto&, const CustomHeader& header) {
        if (header.approval == VALID_UNKNOWN) valid = false;
    });
    return valid;
}

std::shared_ptr<DomainValidationPopupProcess> NetworkDomainManager::GenerateValidationPopupProcess(
    const NetworkContexts& contexts, Publisher& publisher) {
    std::vector<DomainValidationPopupProcess::Question> questions;
    ForEachHeader(*state_.Load(), contexts, [&](auto& context, const std::string& name, const CustomHeader& header) {
        if (header.approval == VALID_UNKNOWN) questions.push_back({context, name, header.value, header.reason});
    });
    return std::make_shared<DomainValidationPopupProcess>(*this, publisher, std::move(questions));
}

void NetworkDomainManager::SetHeaderValidation(const NetworkContext& context, const std::string& name,
                                               HeaderApproval approval) {
    Change([&](DomainDefinitions& state) {
        auto dict = state.headers.find(context);
        if (dict != state.headers.end() && dict->second.contains(name)) dict->second[name].approval = approval;
    });
}

NetworkContextsToCustomHeaderDicts NetworkDomainManager::GetNetworkContextsToCustomHeaderDicts() const {
    return state_.Load()->headers;
}

void NetworkDomainManager::SetNetworkContextsToCustomHeaderDicts(NetworkContextsToCustomHeaderDicts headers) {
    Change([&](DomainDefinitions& state) { state.headers = std::move(headers); });
}

bool NetworkDomainManager::HasCustomHeaders(const NetworkContext& context) const {
    return !GetShareableCustomHeaders(context).empty();
}

ShareableHeaders NetworkDomainManager::GetShareableCustomHeaders(const NetworkContext& context) const {
    ShareableHeaders result;
    ForEachHeader(*state_.Load(), {context}, [&](auto&, const std::string& name, const CustomHeader& header) {
        result.push_back({name, header.value, header.reason});
    });
    return result;
}

bool NetworkDomainManager::AlreadyHaveExactlyTheseHeaders(const NetworkContext& context,
                                                          const ShareableHeaders& headers) const {
    ShareableHeaders own = GetShareableCustomHeaders(context);
    std::erase_if(own, [&](const ShareableHeader& header) {  // an import leaves the user's logins alone
        return CarriesCredentials(header.name) && std::ranges::count(headers, header.name, &ShareableHeader::name) == 0;
    });
    return std::ranges::is_permutation(own, headers,
                                       [](auto& a, auto& b) { return a.name == b.name && a.value == b.value; });
}

void NetworkDomainManager::AutoAddDomainMetadatas(const std::vector<DomainMetadataPackagePtr>& packages,
                                                  bool approved) {
    Change([&](DomainDefinitions& state) {
        for (const auto& package : packages) {
            if (!package->HasHeaders()) continue;
            CustomHeaderDict& dict = state.headers[NetworkContext::STATICGenerateForDomain(package->GetDomain())];
            // Whoever shares a site keeps these to himself, so the user's own stay.
            std::erase_if(dict, [](const auto& header) { return !CarriesCredentials(header.first); });
            for (const auto& [name, value, reason] : package->GetHeaders()) {
                dict[name] = {value, approved ? VALID_APPROVED : VALID_UNKNOWN, reason};
            }
        }
    });
}

// ---- storage

void NetworkDomainManager::Initialise() {
    Lock lock(change_lock_);
    auto state = std::make_shared<DomainDefinitions>(*state_.Load());
    state->RecalcCache();
    state_.Store(std::move(state));
}

JsonValue NetworkDomainManager::GetSerialisableInfo() const {
    return state_.Load()->ToJson();
}

void NetworkDomainManager::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    state_.Store(std::make_shared<DomainDefinitions>(DomainDefinitions::FromJson(info)));
}

std::pair<int, JsonValue> NetworkDomainManager::UpdateSerialisableInfo(int version, JsonValue old_info) {
    if (version < 1 || version > 5) return Serialisable::UpdateSerialisableInfo(version, std::move(old_info));
    return {version + 1, DomainDefinitions::UpdateInfo(version, old_info)};
}

}  // namespace tarvel::client
