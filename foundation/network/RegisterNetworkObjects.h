#pragma once

namespace tarvel {

// Makes this folder's objects readable. Each program calls it once at its start, and so does a test that reads them.
void RegisterNetworkObjects();

}  // namespace tarvel
