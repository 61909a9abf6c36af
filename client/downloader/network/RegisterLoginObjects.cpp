#include "client/downloader/network/RegisterLoginObjects.h"

#include "client/downloader/network/LoginScriptDomain.h"
#include "client/downloader/network/NetworkLoginManager.h"
#include "client/downloader/network/ParseNodeContentLink.h"
#include "client/downloader/network/ParseRootFileLookup.h"

namespace tarvel::client {

void RegisterLoginObjects() {
    RegisterSerialisable<NetworkLoginManager>();
    RegisterSerialisable<LoginCredentialDefinition>();
    RegisterSerialisable<LoginStep>();
    RegisterSerialisable<LoginScriptDomain>();
    RegisterSerialisable<ParseNodeContentLink>();
    RegisterSerialisable<ParseRootFileLookup>();
}

}  // namespace tarvel::client
