#pragma once

#include "server/http/TarvelResourceTarvelNetwork.h"

namespace tarvel::server {

// A path for those who have an account of the service, which is charged for what it uses. Callers show a session's
// cookie or, without one, their access key.
class TarvelResourceRestricted : public TarvelResourceTarvelNetwork {
public:
    using TarvelResourceTarvelNetwork::TarvelResourceTarvelNetwork;

protected:
    void CallbackEstablishAccountFromHeader(TarvelRequest& request) override;
    void CallbackCheckAccountRestrictions(TarvelRequest& request) override;

    // Throws what keeps the account from working.
    virtual void CheckAccount(TarvelRequest& request);

    // For paths that send files. Throws BandwidthException when the service or the whole server has sent too much.
    void CheckBandwidth() const;

    void ReportDataUsed(TarvelRequest& request, int64_t num_bytes) override;
    void ReportRequestUsed(TarvelRequest& request) override;
};

}  // namespace tarvel::server
