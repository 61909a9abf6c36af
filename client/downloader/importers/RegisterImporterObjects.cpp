#include "client/downloader/importers/RegisterImporterObjects.h"

#include "client/downloader/importers/HDDImport.h"
#include "client/downloader/importers/ImportFolder.h"
#include "client/downloader/importers/MultipleGalleryImport.h"
#include "client/downloader/importers/MultipleWatcherImport.h"
#include "client/downloader/importers/SimpleDownloaderImport.h"
#include "client/downloader/importers/Subscription.h"
#include "client/downloader/importers/URLsImport.h"
#include "client/downloader/seeds/FileSeed.h"
#include "client/downloader/seeds/GallerySeed.h"

namespace tarvel::client {

void RegisterImporterObjects() {
    RegisterSerialisable<FileSeed>();
    RegisterSerialisable<FileSeedCache>();
    RegisterSerialisable<GallerySeed>();
    RegisterSerialisable<GallerySeedLog>();

    RegisterSerialisable<GalleryImport>();
    RegisterSerialisable<HDDImport>();
    RegisterSerialisable<ImportFolder>();
    RegisterSerialisable<MultipleGalleryImport>();
    RegisterSerialisable<MultipleWatcherImport>();
    RegisterSerialisable<SimpleDownloaderImport>();
    RegisterSerialisable<Subscription>();
    RegisterSerialisable<SubscriptionQuery>();
    RegisterSerialisable<URLsImport>();
    RegisterSerialisable<WatcherImport>();
}

}  // namespace tarvel::client
