#pragma once

#include <cstdlib>
#include <string>

#include "foundation/base/model/Constants.h"

namespace tarvel::repository {

// The text that claims the first administrator account of a new server. Server and client read the same setting.
inline std::string GetInitialRegistrationKey() {
    const char* key = std::getenv("TARVEL_INITIAL_REGISTRATION_KEY");
    return key ? key : DEFAULT_INITIAL_REGISTRATION_KEY;
}

}  // namespace tarvel::repository
