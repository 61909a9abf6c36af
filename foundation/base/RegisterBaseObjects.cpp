#include "foundation/base/RegisterBaseObjects.h"

#include "foundation/base/SerialisableBytesDictionary.h"
#include "foundation/base/SerialisableDictionary.h"
#include "foundation/base/SerialisableList.h"

namespace tarvel {

void RegisterBaseObjects() {
    RegisterSerialisable<SerialisableDictionary>();
    RegisterSerialisable<SerialisableBytesDictionary>();
    RegisterSerialisable<SerialisableList>();
}

}  // namespace tarvel
