#include "client/controller/LibraryDefaults.h"

#include <algorithm>

#include "client/core/commands/ShortcutSet.h"
#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"
#include "client/downloader/network/DefaultScripts.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/downloader/parsing/SimpleDownloaderParsingFormula.h"
#include "client/downloader/services/Downloader.h"
#include "client/http/api/APIManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/serialisation/SerialisableList.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

// The session manager comes first: it is the quickest to read, and usually the only one that has to be.
constexpr SerialisableType NETWORK_MANAGER_TYPES[] = {
    SERIALISABLE_TYPE_NETWORK_SESSION_MANAGER, SERIALISABLE_TYPE_NETWORK_LOGIN_MANAGER,
    SERIALISABLE_TYPE_NETWORK_BANDWIDTH_MANAGER, SERIALISABLE_TYPE_NETWORK_DOMAIN_MANAGER};

// A damaged object counts as stored.
bool IsStored(TarvelDB& db, int type) {
    bool stored = true;
    LogErrors([&] { stored = db.Read(action::serialisable, type) != nullptr; });
    return stored;
}

void SetDefaultFormulae(ClientOptions& options) {
    options.SetSimpleDownloaderFormulae(std::make_shared<SerialisableList>(GetDefaultSimpleDownloaderFormulae()));
}

}  // namespace

std::shared_ptr<ClientOptions> MakeDefaultLibraryOptions() {
    auto options = std::make_shared<ClientOptions>();
    SetDefaultFormulae(*options);
    return options;
}

std::vector<StoredObject> MakeDefaultLibraryObjects() {
    std::vector<StoredObject> objects = GetDefaultScriptRows();
    for (const ShortcutSet& set : GetDefaultShortcuts()) objects.push_back(StoredObject::From(set));

    auto [bandwidth, session, domain, login] = Downloader::Managers::MakeEmpty();
    SetDefaultBandwidthManagerRules(*bandwidth);
    SetDefaultDomainManagerData(*domain);
    SetDefaultLoginManagerScripts(*login);
    for (const SerialisablePtr& manager :
         std::vector<SerialisablePtr>{std::make_shared<APIManager>(), bandwidth, session, domain, login}) {
        objects.push_back(StoredObject::From(*manager));
    }
    return objects;
}

void FillInDefaultObjects(TarvelDB& db, ClientOptions& options) {
    if (std::ranges::any_of(NETWORK_MANAGER_TYPES, [&](int type) { return IsStored(db, type); })) return;

    if (options.GetSimpleDownloaderFormulae()->empty()) SetDefaultFormulae(options);
    const ClientOptions defaults;
    if (options.GetString("default_gug_name").empty()) {
        options.SetString("default_gug_name", defaults.GetString("default_gug_name"));
    }
    if (!options.GetNoneableString("favourite_file_lookup_script")) {
        options.SetNoneableString("favourite_file_lookup_script",
                                  defaults.GetNoneableString("favourite_file_lookup_script"));
    }
    db.WriteSynchronous(action::write_serialisable, StoredObject::From(options));

    std::vector<StoredObject> objects = MakeDefaultLibraryObjects();
    std::erase_if(objects, [&](const StoredObject& object) {
        return object.name ? !db.Read(action::serialisable_names, object.type).empty() : IsStored(db, object.type);
    });
    for (StoredObject& object : objects) db.WriteSynchronous(action::write_serialisable, std::move(object));
}

}  // namespace tarvel::client
