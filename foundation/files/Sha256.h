#pragma once

#include "foundation/base/Bytes.h"

namespace tarvel {

// The SHA-256 of bytes in memory, by which files are named and under which secret keys are kept.
Hash GetSHA256(const Bytes& bytes);

}  // namespace tarvel
