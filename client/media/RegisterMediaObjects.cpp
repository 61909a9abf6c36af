#include "client/media/RegisterMediaObjects.h"

#include "client/media/FileSearchContext.h"
#include "client/media/Predicate.h"

namespace tarvel::client {

void RegisterMediaObjects() {
    RegisterSerialisable<Predicate>();
    RegisterSerialisable<FileSearchContext>();
}

}  // namespace tarvel::client
