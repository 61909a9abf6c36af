#include "client/downloader/domains/RegisterDomainObjects.h"

#include "client/downloader/domains/GalleryIdentifier.h"
#include "client/downloader/domains/NetworkBandwidthManager.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "client/downloader/domains/NetworkSessionManager.h"

namespace tarvel::client {

void RegisterDomainObjects() {
    RegisterSerialisable<DomainMetadataPackage>();
    RegisterSerialisable<GalleryIdentifier>();
    RegisterSerialisable<GalleryURLGenerator>();
    RegisterSerialisable<NestedGalleryURLGenerator>();
    RegisterSerialisable<NetworkBandwidthManager>();
    RegisterSerialisable<NetworkContext>();
    RegisterSerialisable<NetworkDomainManager>();
    RegisterSerialisable<NetworkSessionManager>();
    RegisterSerialisable<URLClass>();
}

}  // namespace tarvel::client
