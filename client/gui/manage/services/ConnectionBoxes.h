#pragma once

#include "client/gui/manage/services/ServiceSettingsBoxes.h"
#include "client/gui/widgets/windows/WindowTasks.h"
#include "foundation/network/repository/Credentials.h"

// The boxes of the "edit service" dialog for services on another machine.

namespace tarvel::client {

class BetterButton;

// Asks the user, and then forgets the certificate that is pinned for the service. Returns whether it did.
bool ForgetPinnedCertificate(wxWindow* parent, GUIContext& context, const ServiceKey& service_key);

// The host and the port.
class NetworkConnectionBox : public ServiceSettingsBox {
public:
    NetworkConnectionBox(wxWindow* parent, GUIContext& context, const ServiceKey& service_key, ServiceType service_type,
                         const SerialisableDictionary& settings);

    repository::Credentials GetCredentials() const;  // without an access key; may veto
    // What the server must show before it gets a key. None while the address is not the one that the client uses.
    std::optional<Bytes> GetPinnedCertificate() const;
    bool ForgotCertificate() const { return forgot_certificate_; }
    void WriteSettings(SerialisableDictionary& settings) override;

private:
    void TestAddress();

    GUIContext& context_;
    const ServiceKey service_key_;
    const ServiceType service_type_;
    TextCtrl* host_;
    SpinCtrl* port_;
    BetterButton* test_button_;
    bool forgot_certificate_ = false;
    WindowTasks tasks_{this};
};

// The access key.
class TarvelNetworkBox : public ServiceSettingsBox {
public:
    TarvelNetworkBox(wxWindow* parent, const NetworkConnectionBox& address, ServiceType service_type,
                     const SerialisableDictionary& settings);

    repository::Credentials GetCredentials() const;  // may veto
    // Changed credentials make the account unknown and due for a sync.
    void WriteSettings(SerialisableDictionary& settings) override;

private:
    void FetchAccessKey();
    void TestAccessKey();

    const NetworkConnectionBox& address_;
    const ServiceType service_type_;
    const repository::Credentials original_credentials_;
    TextCtrl* access_key_;
    BetterButton* fetch_button_;
    BetterButton* test_button_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
