#pragma once

#include "foundation/base/Actions.h"

namespace tarvel {

namespace topic {

// What the controller of both programs tells.

inline constexpr Topic<> wake_daemons{"wake_daemons"};                          // look for work now, or end
inline constexpr Topic<> wake_idle_workers{"wake_idle_workers"};                // maintenance may be possible now
inline constexpr Topic<> memory_maintenance_pulse{"memory_maintenance_pulse"};  // every minute: let go of what is old
inline constexpr Topic<> shutdown{"shutdown"};                                  // loops should end

}  // namespace topic
}  // namespace tarvel
