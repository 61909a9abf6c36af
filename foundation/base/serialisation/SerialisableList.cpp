#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel {

void SerialisableList::Add(SerialisablePtr object) {
    if (!object) throw SerialisationException("There is no object to store!");
    objects_.push_back(std::move(object));
}

}  // namespace tarvel
