#pragma once

#include <memory>

#include "foundation/base/Actions.h"
#include "foundation/base/model/ContentUpdate.h"

namespace tarvel::client {

// What takes a change back. The database limits it once, as windows may read it from then on.
struct InverseUpdates {
    ServiceKeysToContentUpdates updates;
    bool is_limited = false;
};

namespace action {

// Makes a change that the user may take back, and limits what takes it back to what the change does: a file that had
// the tag before keeps it.
inline constexpr WriteAction<void(std::shared_ptr<const ServiceKeysToContentUpdates> change,
                                  std::shared_ptr<InverseUpdates> inverse)>
    undoable_content_updates{"undoable_content_updates"};

}  // namespace action
}  // namespace tarvel::client
