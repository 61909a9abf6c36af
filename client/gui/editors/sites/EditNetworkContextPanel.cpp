#include "client/gui/editors/sites/EditNetworkContextPanel.h"

#include "client/core/URLs.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/services/ServicesManager.h"
#include "client/downloader/domains/URLTools.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

const NetworkContextTypes TYPES_IN_USE{NETWORK_CONTEXT_GLOBAL,       NETWORK_CONTEXT_DOMAIN,
                                       NETWORK_CONTEXT_TARVEL,       NETWORK_CONTEXT_DOWNLOADER_PAGE,
                                       NETWORK_CONTEXT_SUBSCRIPTION, NETWORK_CONTEXT_WATCHER_PAGE};

bool TakesData(NetworkContextType type) {
    return type == NETWORK_CONTEXT_DOMAIN || type == NETWORK_CONTEXT_TARVEL || type == NETWORK_CONTEXT_SUBSCRIPTION;
}

}  // namespace

EditNetworkContextPanel::EditNetworkContextPanel(wxWindow* parent, GUIContext& context,
                                                 const NetworkContext& network_context,
                                                 std::optional<NetworkContextTypes> limited_types, bool allow_default)
    : EditPanel(parent) {
    const NetworkContextTypes types = limited_types.value_or(TYPES_IN_USE);
    type_ = new BetterChoice<NetworkContextType>(this);
    for (NetworkContextType type : types) type_->Append(network_context_type_string_lookup[type], type);
    type_->SetValue(network_context.context_type);
    type_->OnChange([this] { ShowType(); });

    description_ = WrappedText(this, "", 420);
    domain_ = new TextCtrl(this);
    SetMinSizeInCharacters(domain_, 52);
    domain_->OnEnter([this] { OKParent(); });
    service_ = new BetterChoice<ServiceKey>(this);
    for (const KnownService& service : context.services().GetKnownServices({FILE_REPOSITORY, TAG_REPOSITORY})) {
        service_->Append(service.name, service.key);
    }
    subscription_ = new BetterChoice<std::string>(this);
    is_default_ = new CheckBox(this, "No specific data--acts as default.");
    is_default_->Show(allow_default);
    SetSizer(Column({type_, description_, domain_, service_, subscription_, is_default_}));

    ShowType();
    ShowData(network_context);
    if (std::ranges::count(types, NETWORK_CONTEXT_SUBSCRIPTION) > 0) {
        tasks_.Run(
            "read subscription names",
            [&db = context.db()] { return db.Read(action::serialisable_names, SERIALISABLE_TYPE_SUBSCRIPTION); },
            [this](const std::set<std::string>& names) { AddSubscriptionNames(names); });
    }
    SetFocusLater(domain_->IsThisEnabled() ? static_cast<wxWindow*>(domain_) : type_);
}

void EditNetworkContextPanel::ShowType() {
    const NetworkContextType type = type_->GetValue();
    description_->SetText(network_context_type_description_lookup[type]);
    domain_->Enable(type == NETWORK_CONTEXT_DOMAIN);
    service_->Enable(type == NETWORK_CONTEXT_TARVEL);
    subscription_->Enable(type == NETWORK_CONTEXT_SUBSCRIPTION);
    is_default_->SetValue(!TakesData(type));
}

void EditNetworkContextPanel::ShowData(const NetworkContext& network_context) {
    if (!network_context.HasData()) {
        is_default_->SetValue(true);
    } else if (network_context.context_type == NETWORK_CONTEXT_DOMAIN) {
        domain_->SetText(network_context.GetText());
    } else if (network_context.context_type == NETWORK_CONTEXT_TARVEL) {
        service_->SetValue(network_context.GetKey());
    } else if (network_context.context_type == NETWORK_CONTEXT_SUBSCRIPTION) {
        subscription_->Append(network_context.GetText(), network_context.GetText());  // the others follow
    }
}

void EditNetworkContextPanel::AddSubscriptionNames(const std::set<std::string>& names) {
    const std::optional<std::string> chosen = subscription_->FindValue();
    for (const std::string& name : names) {
        if (name != chosen) subscription_->Append(name, name);
    }
}

NetworkContext EditNetworkContextPanel::GetValue() {
    const NetworkContextType type = type_->GetValue();
    if (is_default_->GetValue() || !TakesData(type)) return NetworkContext(type);
    if (type == NETWORK_CONTEXT_DOMAIN) {
        // Requests have no context for "www.example.com", only for "example.com".
        return NetworkContext(type,
                              ConvertDomainIntoAllApplicableDomains(GetEnteredDomain(domain_->GetText())).front());
    }
    if (type == NETWORK_CONTEXT_TARVEL) {
        if (auto key = service_->FindValue()) return NetworkContext(type, *key);
    } else if (auto name = subscription_->FindValue()) {
        return NetworkContext(type, *name);
    }
    return NetworkContext(type);  // there is nothing to choose from
}

}  // namespace tarvel::client
