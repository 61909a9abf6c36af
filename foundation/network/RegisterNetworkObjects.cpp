#include "foundation/network/RegisterNetworkObjects.h"

#include "foundation/network/bandwidth/BandwidthRules.h"
#include "foundation/network/bandwidth/BandwidthTracker.h"
#include "foundation/network/repository/AccountIdentifier.h"
#include "foundation/network/repository/ClientToServerUpdate.h"
#include "foundation/network/repository/Content.h"
#include "foundation/network/repository/ContentUpdate.h"
#include "foundation/network/repository/Credentials.h"
#include "foundation/network/repository/DefinitionsUpdate.h"
#include "foundation/network/repository/Metadata.h"
#include "foundation/network/repository/Petition.h"

namespace tarvel {

void RegisterNetworkObjects() {
    RegisterSerialisable<repository::Content>();
    RegisterSerialisable<repository::AccountIdentifier>();
    RegisterSerialisable<repository::Metadata>();
    RegisterSerialisable<repository::ContentUpdate>();
    RegisterSerialisable<repository::DefinitionsUpdate>();
    RegisterSerialisable<repository::ClientToServerUpdate>();
    RegisterSerialisable<repository::Petition>();
    RegisterSerialisable<repository::Credentials>();
    RegisterSerialisable<BandwidthRules>();
    RegisterSerialisable<BandwidthTracker>();
}

}  // namespace tarvel
