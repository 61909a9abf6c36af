#include "client/downloader/services/RegisterDownloaderObjects.h"

#include "client/downloader/domains/RegisterDomainObjects.h"
#include "client/downloader/importers/RegisterImporterObjects.h"
#include "client/downloader/network/RegisterLoginObjects.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"

namespace tarvel::client {

void RegisterDownloaderObjects() {
    RegisterParsingObjects();
    RegisterDomainObjects();
    RegisterLoginObjects();
    RegisterImporterObjects();
}

}  // namespace tarvel::client
