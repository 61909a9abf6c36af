#include "client/core/RegisterCoreObjects.h"

#include "client/core/commands/ApplicationCommand.h"
#include "client/core/commands/ShortcutSet.h"
#include "client/core/import_options/CheckerOptions.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/import_options/FilenameTaggingOptions.h"
#include "client/core/import_options/ServiceTagImportOptions.h"
#include "client/core/import_options/TagImportOptions.h"
#include "client/core/options/ClientOptions.h"
#include "client/core/options/DuplicateActionOptions.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/core/tags/ServiceKeysToTags.h"
#include "client/core/tags/TagFilter.h"
#include "client/core/tags/TagSummaryGenerator.h"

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
    RegisterSerialisable<Shortcut>();
    RegisterSerialisable<ShortcutSet>();
    RegisterSerialisable<ClientOptions>();
}

}  // namespace tarvel::client
