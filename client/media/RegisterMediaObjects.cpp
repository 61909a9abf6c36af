#include "client/media/RegisterMediaObjects.h"

#include "client/media/export/ExportFolder.h"
#include "client/media/search/FileSearchContext.h"
#include "client/media/search/Predicate.h"

namespace tarvel::client {

void RegisterMediaObjects() {
    RegisterSerialisable<Predicate>();
    RegisterSerialisable<FileSearchContext>();
    RegisterSerialisable<ExportFolder>();
}

}  // namespace tarvel::client
