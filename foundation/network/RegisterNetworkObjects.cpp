#include "foundation/network/RegisterNetworkObjects.h"

#include "foundation/network/AccountIdentifier.h"
#include "foundation/network/BandwidthRules.h"
#include "foundation/network/BandwidthTracker.h"
#include "foundation/network/ClientToServerUpdate.h"
#include "foundation/network/Content.h"
#include "foundation/network/ContentUpdate.h"
#include "foundation/network/Credentials.h"
#include "foundation/network/DefinitionsUpdate.h"
#include "foundation/network/Metadata.h"
#include "foundation/network/Petition.h"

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
