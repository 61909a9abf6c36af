#include "client/gui/editors/sites/DownloaderImport.h"

#include <fmt/format.h>

#include "client/core/stored/PNGObjects.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/network/NetworkEngine.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

// Returns nullopt if one of the files cannot be read, or none holds a part of a downloader.
std::optional<DownloaderObjects> ReadFiles(const std::vector<std::filesystem::path>& paths,
                                           std::vector<std::string>& messages) {
    DownloaderObjects found;
    int64_t num_misc = 0;
    for (const std::filesystem::path& path : paths) {
        Bytes payload;
        SerialisablePtr object;
        try {
            payload = LoadFromPng(path);
        } catch (const TarvelException& error) {
            messages.emplace_back(error.what());
            return std::nullopt;
        }
        try {
            object = CreateFromNetworkBytes(payload);
        } catch (const std::exception&) {
            messages.push_back(fmt::format("I could not understand what was encoded in the file {}!", path.string()));
            continue;
        }

        if (const auto* list = dynamic_cast<const SerialisableList*>(object.get())) {
            for (const SerialisablePtr& member : *list) num_misc += !found.Add(member);
        } else if (!found.Add(object)) {
            messages.push_back(fmt::format(
                "Unfortunately, {} did not look like a package of download data! Instead, it looked like: {}",
                path.string(), GetSerialisableTypeName(object->GetSerialisableType())));
        }
    }
    if (!found.GetAll().empty()) return found;

    if (num_misc > 0)
        messages.push_back(
            fmt::format("I found {} misc objects in that png, but nothing downloader related.", ToHumanInt(num_misc)));
    return std::nullopt;
}

// `get_new_part` returns what the client lacks of an object, or null. Of several new ones with one name, the first
// counts.
template <class Pointer, class GetNewPart>
std::vector<Pointer> KeepNew(const std::vector<Pointer>& objects, int64_t& num_duplicates,
                             const GetNewPart& get_new_part) {
    std::vector<Pointer> kept;
    std::set<std::string> taken_names;
    for (const Pointer& object : objects) {
        const std::string name = GetDownloaderObjectName(*object);
        if (taken_names.contains(name)) continue;
        if (Pointer new_part = get_new_part(object)) {
            kept.push_back(std::move(new_part));
            taken_names.insert(name);
        } else {
            ++num_duplicates;
        }
    }
    return kept;
}

DomainMetadataPackagePtr GetNewMetadata(const DomainMetadataPackage& package, NetworkEngine& engine) {
    const NetworkContext context(NETWORK_CONTEXT_DOMAIN, package.GetDomain());

    std::optional<ShareableHeaders> headers;
    if (package.HasHeaders() && !engine.domain_manager().AlreadyHaveExactlyTheseHeaders(context, package.GetHeaders()))
        headers = package.GetHeaders();

    BandwidthRulesPtr rules = package.GetBandwidthRules();
    if (rules && engine.bandwidth_manager().AlreadyHaveExactlyTheseBandwidthRules(context, *rules)) rules = nullptr;

    if (!headers && !rules) return nullptr;
    return std::make_shared<DomainMetadataPackage>(package.GetDomain(), std::move(headers), std::move(rules));
}

}  // namespace

DownloaderImport PrepareDownloaderImport(const std::vector<std::filesystem::path>& paths, NetworkEngine& engine) {
    DownloaderImport import;
    const std::optional<DownloaderObjects> found = ReadFiles(paths, import.messages);
    if (!found) return import;

    NetworkDomainManager& domains = engine.domain_manager();
    DownloaderObjects& kept = import.new_objects;
    kept.gugs = KeepNew(found->gugs, import.num_duplicates,
                        [&](const GUGPtr& gug) { return domains.AlreadyHaveExactlyThisGUG(*gug) ? nullptr : gug; });
    kept.url_classes =
        KeepNew(found->url_classes, import.num_duplicates, [&](const URLClassPtr& url_class) -> URLClassPtr {
            if (!domains.AlreadyHaveExactlyThisURLClass(*url_class)) return url_class;
            import.duplicate_url_classes.push_back(url_class);
            return nullptr;
        });
    kept.parsers = KeepNew(found->parsers, import.num_duplicates, [&](const PageParserPtr& parser) -> PageParserPtr {
        if (!domains.AlreadyHaveExactlyThisParser(*parser)) return parser;
        import.duplicate_parsers.push_back(parser);
        return nullptr;
    });
    kept.login_scripts = KeepNew(found->login_scripts, import.num_duplicates, [&](const LoginScriptPtr& script) {
        return engine.login_manager().AlreadyHaveExactlyThisLoginScript(*script) ? nullptr : script;
    });
    kept.domain_metadatas =
        KeepNew(found->domain_metadatas, import.num_duplicates,
                [&](const DomainMetadataPackagePtr& package) { return GetNewMetadata(*package, engine); });

    if (kept.GetAll().empty()) {
        import.messages.push_back(fmt::format(
            "All {} downloader objects in that package appeared to already be in the client, so nothing need be added.",
            ToHumanInt(import.num_duplicates)));
    }
    return import;
}

std::string CommitDownloaderImport(const DownloaderImport& import, NetworkEngine& engine) {
    const DownloaderObjects& objects = import.new_objects;
    NetworkDomainManager& domains = engine.domain_manager();

    // First, since an invalid URL class makes it throw; nothing has been added then.
    domains.AutoAddURLClassesAndParsers(objects.url_classes, import.duplicate_url_classes, objects.parsers,
                                        import.duplicate_parsers);
    if (!objects.gugs.empty()) domains.AddGUGs(objects.gugs);
    engine.bandwidth_manager().AutoAddDomainMetadatas(objects.domain_metadatas);
    domains.AutoAddDomainMetadatas(objects.domain_metadatas, true);
    engine.login_manager().AutoAddLoginScripts(objects.login_scripts);

    const int64_t num_gugs = std::ssize(objects.gugs);
    std::string message = fmt::format("Successfully added {} new downloaders and {} auxiliary objects.",
                                      ToHumanInt(num_gugs), ToHumanInt(std::ssize(objects.GetAll()) - num_gugs));
    if (import.num_duplicates > 0) {
        message +=
            fmt::format(" {} duplicate objects were not added (but some additional metadata may have been merged).",
                        ToHumanInt(import.num_duplicates));
    }
    return message;
}

}  // namespace tarvel::client
