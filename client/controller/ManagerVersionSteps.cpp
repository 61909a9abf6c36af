#include "client/controller/ManagerVersionSteps.h"

#include "client/core/stored/Booru.h"
#include "client/db/upgrade/VersionStep.h"
#include "client/downloader/domains/ContactHeaders.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/domains/GalleryIdentifier.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/DefaultScripts.h"
#include "client/downloader/network/LoginScriptDomain.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/downloader/parsing/PageParser.h"
#include "client/http/api/APIManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/model/Keys.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr const char* DEFINITIONS_FAILED = "Trying to update some url classes and parsers failed! Please report this!";
constexpr const char* PARSERS_FAILED = "Trying to update some parsers failed! Please report this!";

// The site whose downloader and login were built into versions before 331.
constexpr const char* OLD_SITE = "art.example.com";
constexpr const char* OLD_SITE_LOGIN = "old_site_account";  // a stored pair of user id and password
constexpr const char* OLD_SITE_LOGIN_SCRIPT = "old site login";

// A manager that was never stored is left out: the controller gives it its defaults when it boots.
template <class Manager, class Function>
void Change(const VersionStep& step, const std::string& failure_note, const Function& change) {
    step.Guard(failure_note, [&] {
        const SerialisablePtr stored = step.objects.Get(Manager::SERIALISABLE_TYPE);
        if (!stored) return;
        const auto manager = ExpectSerialisable<Manager>(stored);
        if constexpr (requires { manager->Initialise(); }) manager->Initialise();
        change(*manager);
        step.objects.Set(StoredObject::From(*manager));
    });
}

template <class Names, class Definitions>
Names GetNames(const Definitions& definitions) {
    Names names;
    for (const auto& definition : definitions) names.insert(names.end(), definition->GetName());
    return names;
}

// A refresh replaces all definitions that have the name of a default one.
void RefreshParsers(NetworkDomainManager& domains) {
    domains.OverwriteDefaultParsers(GetNames<std::set<std::string>>(GetDefaultParsers()));
    domains.TryToLinkURLClassesAndParsers();
}

void RefreshDefinitions(NetworkDomainManager& domains) {
    domains.OverwriteDefaultGUGs(GetNames<std::set<std::string>>(GetDefaultGUGs()));
    domains.OverwriteDefaultURLClasses(GetNames<std::set<std::string>>(GetDefaultURLClasses()));
    RefreshParsers(domains);
}

void RefreshLoginScripts(NetworkLoginManager& logins) {
    logins.OverwriteDefaultLoginScripts(GetNames<std::vector<std::string>>(GetDefaultLoginScripts()));
}

void ReplaceOldLoginScript(NetworkLoginManager& logins) {
    logins.DeleteLoginScripts({OLD_SITE_LOGIN_SCRIPT});
    RefreshLoginScripts(logins);
    logins.TryToLinkMissingLoginScripts({OLD_SITE});
}

void ReplaceGalleries(NetworkDomainManager& domains) {
    domains.SetGUGs(GetDefaultGUGs());
    auto galleries = GetDefaultURLClasses();
    std::erase_if(galleries, [](const auto& url_class) { return url_class->GetURLType() != URL_TYPE_GALLERY; });
    domains.OverwriteDefaultURLClasses(GetNames<std::set<std::string>>(galleries));
    auto url_classes = domains.GetURLClasses();
    std::erase_if(url_classes,
                  [](const auto& url_class) { return HasText(url_class->GetName(), "search initialisation"); });
    domains.SetURLClasses(url_classes);
    RefreshParsers(domains);
}

void ConvertBoorus(const VersionStep& step, NetworkDomainManager& domains) {
    RefreshDefinitions(domains);
    std::vector<GUGPtr> gugs;
    std::vector<PageParserPtr> parsers;
    for (const auto& name : step.db.QueryList<std::string>("SELECT dump_name FROM yaml_dumps WHERE dump_type = ?;",
                                                           YAML_DUMP_ID_REMOTE_BOORU)) {
        if (IsBuiltInBooruName(name)) continue;
        LogErrors([&] {
            const YamlValue record = step.older_records.Get(YAML_DUMP_ID_REMOTE_BOORU, name).at(name);
            const ConvertedBooru converted = ConvertBooruToNewObjects(Booru::FromYaml(record));
            gugs.push_back(converted.gug);
            parsers.insert(parsers.end(), {converted.gallery_parser, converted.post_parser});
        });
    }
    LogErrors([&] { domains.AddGUGs(gugs); });
    LogErrors([&] { domains.AddParsers(parsers); });
    domains.TryToLinkURLClassesAndParsers();
    step.initial_messages.push_back(
        "The final big step of the downloader overhaul has just occurred! It looks like it went well. All of your "
        "default downloaders and subs should have updated smoothly, but if you use any 'custom' boorus that you "
        "created or imported yourself, these will need more work to get going again. The subs using these old boorus "
        "will notice the problem and safely pause on their next sync attempt.");
}

void RetireOldSite(const VersionStep& step, NetworkDomainManager& domains) {
    bool any = false;
    const auto is_old = [](const auto& definition) {
        return HasText(definition.GetExampleURL(), OLD_SITE) && !HasText(definition.GetName(), "zzz");
    };
    const auto retire = [&](const auto& definition, const std::string& prefix) {
        const auto copy = definition.Duplicate();
        copy->SetName(prefix + definition.GetName());
        any = true;
        return copy;
    };
    auto gugs = domains.GetGUGs();
    for (GUGPtr& gug : gugs) {
        const auto* single = dynamic_cast<const GalleryURLGenerator*>(gug.get());
        if (!single || !is_old(*single)) continue;
        const auto retired = retire(*single, "zzz - old gug - ");
        retired->RegenerateGUGKey();
        gug = retired;
    }
    domains.SetGUGs(gugs);
    auto url_classes = domains.GetURLClasses();
    for (URLClassPtr& url_class : url_classes) {
        if (url_class->GetURLType() != URL_TYPE_GALLERY || !is_old(*url_class)) continue;
        const auto retired = retire(*url_class, "zzz - old url class - ");
        retired->RegenerateMatchKey();
        url_class = retired;
    }
    domains.SetURLClasses(url_classes);
    RefreshDefinitions(domains);
    if (any) {
        step.initial_messages.push_back(fmt::format(
            "The downloader for {} was replaced. The names of its old definitions now begin with \"zzz\".", OLD_SITE));
    }
}

void CreateLoginManager(const VersionStep& step) {
    NetworkLoginManager logins;
    SetDefaultLoginManagerScripts(logins);
    step.Guard(
        "Trying to carry over your old login failed! Please enter it again under network->downloaders->manage logins.",
        [&] {
            const JsonValue stored = step.objects.GetSimple(OLD_SITE_LOGIN);
            if (stored.is_null()) return;
            const auto [user, password] = FromJson<std::pair<std::string, std::string>>(stored);
            logins.SetCredentialsAndActivate(OLD_SITE, {{"username", user}, {"password", password}});
        });
    step.objects.Set(StoredObject::From(logins));
}

void RaiseRepositoryBandwidth(NetworkBandwidthManager& bandwidth) {
    const NetworkContext repositories(NETWORK_CONTEXT_TARVEL);
    if (bandwidth.GetRules(repositories)->GetRules() ==
        std::vector<BandwidthRule>{{BANDWIDTH_TYPE_DATA, 86400, 64 << 20}}) {
        bandwidth.SetRules(repositories, BandwidthRules({{BANDWIDTH_TYPE_DATA, 86400, 512 << 20}}));
    }
}

}  // namespace

void UpdateStoredManagers(const VersionStep& step) {
    using Domains = NetworkDomainManager;
    using Logins = NetworkLoginManager;
    const auto refresh_definitions = [&] { Change<Domains>(step, DEFINITIONS_FAILED, RefreshDefinitions); };
    switch (step.version) {
        case 319:
            return Change<Domains>(step, DEFINITIONS_FAILED, ReplaceGalleries);
        case 320:
            return Change<Domains>(step, "Trying to update some downloader objects failed! Please report this!",
                                   [&](Domains& domains) { ConvertBoorus(step, domains); });
        case 322:
        case 324:
        case 325:
        case 327:
        case 341:
        case 347:
            return refresh_definitions();
        case 323:
            return Change<Domains>(step, DEFINITIONS_FAILED, [&](Domains& domains) { RetireOldSite(step, domains); });
        case 326:
            return step.Guard(DEFINITIONS_FAILED, [&] { CreateLoginManager(step); });
        case 328:
        case 329:
            refresh_definitions();
            Change<Logins>(step, DEFINITIONS_FAILED, [&](Logins& logins) {
                RefreshLoginScripts(logins);
                if (step.version == 329) logins.DeleteLoginDomain(fmt::format("www.{}", OLD_SITE));
            });
            return step.objects.SetSimple(OLD_SITE_LOGIN, nullptr);
        case 330:
            refresh_definitions();
            return Change<Logins>(step, DEFINITIONS_FAILED, ReplaceOldLoginScript);
        case 337:
            refresh_definitions();
            if (!step.objects.Has(APIManager::SERIALISABLE_TYPE)) step.objects.Set(StoredObject::From(APIManager()));
            return;
        case 339:
            refresh_definitions();
            return Change<Logins>(step, DEFINITIONS_FAILED, RefreshLoginScripts);
        case 357:
        case 362:
        case 364:
            return Change<Domains>(step, PARSERS_FAILED, RefreshParsers);
        case 358:
            Change<Domains>(step, PARSERS_FAILED, RefreshDefinitions);
            return Change<Logins>(step, PARSERS_FAILED, ReplaceOldLoginScript);
        case 367:
            Change<NetworkBandwidthManager>(
                step, "Trying to update default tarvel bandwidth rules failed! Please report this!",
                RaiseRepositoryBandwidth);
            return Change<NetworkSessionManager>(
                step, "Trying to clear repository session info failed! Please report this!", [&](auto& sessions) {
                    for (ServiceId id : step.services.GetServiceIds(REPOSITORIES)) {
                        sessions.ClearSession(NetworkContext(NETWORK_CONTEXT_TARVEL, step.services.GetServiceKey(id)));
                    }
                });
        case 369:
            return Change<Domains>(step, "Trying to add http headers for Wikimedia failed! Please report this!",
                                   [](Domains& domains) { AddContactHeaders(domains); });
        case 370:
            refresh_definitions();
            return Change<NetworkBandwidthManager>(
                step, "Trying to add bandwidth rules for sites failed! Please report this!", AddSiteBandwidthRules);
    }
}

}  // namespace tarvel::client
