#pragma once

namespace tarvel {

// Makes the containers of this library (dictionary, bytes dictionary, list) readable. Every program calls it before it
// reads an object; calling it again is harmless.
void RegisterBaseObjects();

}  // namespace tarvel
