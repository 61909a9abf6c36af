#include "foundation/network/RegisterNetworkObjects.h"

#include "foundation/network/AccountIdentifier.h"
#include "foundation/network/BandwidthRules.h"
#include "foundation/network/BandwidthTracker.h"
#include "foundation/network/Content.h"
#include "foundation/network/Metadata.h"

namespace tarvel {

void RegisterNetworkObjects() {
    RegisterSerialisable<repository::Content>();
    RegisterSerialisable<repository::AccountIdentifier>();
    RegisterSerialisable<repository::Metadata>();
    RegisterSerialisable<BandwidthRules>();
    RegisterSerialisable<BandwidthTracker>();
}

}  // namespace tarvel
