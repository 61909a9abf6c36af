#include "client/core/RegisterCoreObjects.h"

#include "client/core/ApplicationCommand.h"
#include "client/core/CheckerOptions.h"
#include "client/core/ClientOptions.h"
#include "client/core/DuplicateActionOptions.h"
#include "client/core/FileImportOptions.h"
#include "client/core/FilenameTaggingOptions.h"
#include "client/core/MediaCollect.h"
#include "client/core/MediaSort.h"
#include "client/core/ServiceKeysToTags.h"
#include "client/core/ServiceTagImportOptions.h"
#include "client/core/TagFilter.h"
#include "client/core/TagImportOptions.h"
#include "client/core/TagSummaryGenerator.h"

namespace tarvel::client {

void RegisterCoreObjects() {
    RegisterSerialisable<TagFilter>();
    RegisterSerialisable<ServiceKeysToTags>();
    RegisterSerialisable<MediaSort>();
    RegisterSerialisable<MediaCollect>();
    RegisterSerialisable<TagSummaryGenerator>();
    RegisterSerialisable<DuplicateActionOptions>();
    RegisterSerialisable<FileImportOptions>();
    RegisterSerialisable<ServiceTagImportOptions>();
    RegisterSerialisable<TagImportOptions>();
    RegisterSerialisable<FilenameTaggingOptions>();
    RegisterSerialisable<CheckerOptions>();
    RegisterSerialisable<ApplicationCommand>();
    RegisterSerialisable<ClientOptions>();
}

}  // namespace tarvel::client
