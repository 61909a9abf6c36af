#pragma once

namespace tarvel::client {

// Makes the login manager, login scripts and file lookup scripts readable. They hold parsing objects, which
// RegisterParsingObjects registers. Calling it again is harmless.
void RegisterLoginObjects();

}  // namespace tarvel::client
