#pragma once

#include "foundation/base/serialisation/Json.h"

namespace tarvel::client {

// Turns the stored form of a ManagementController of versions 1 to 9 into that of the next version.
JsonValue UpdateManagementControllerInfo(int version, JsonValue info);

}  // namespace tarvel::client
