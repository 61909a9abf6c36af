#include "foundation/base/serialisation/RegisterBaseObjects.h"

#include "foundation/base/serialisation/SerialisableBytesDictionary.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel {

void RegisterBaseObjects() {
    RegisterSerialisable<SerialisableDictionary>();
    RegisterSerialisable<SerialisableBytesDictionary>();
    RegisterSerialisable<SerialisableList>();
}

}  // namespace tarvel
