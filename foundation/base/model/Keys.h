#pragma once

#include "foundation/base/Bytes.h"

namespace tarvel {

// A new key of 32 bytes from the system's secure random source. All service, account, access, session, share, page and
// job keys are made here.
Bytes GenerateKey();

// How many bits two perceptual hashes of 8 bytes differ in.
int Get64BitHammingDistance(const Bytes& a, const Bytes& b);

}  // namespace tarvel
