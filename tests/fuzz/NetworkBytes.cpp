// Packed bytes of any kind end in an object or an error, and never unpack beyond the limit.

#include <cstdlib>

#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/serialisation/Serialisable.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t LIMIT = 1 << 20;
    tarvel::RegisterBaseObjects();
    tarvel::Bytes bytes(data, size);
    try {
        if (tarvel::DecompressText(bytes, LIMIT).size() > LIMIT) std::abort();
        tarvel::CreateFromNetworkBytes(bytes, {.max_unpacked_size = LIMIT});
    } catch (const tarvel::SerialisationException&) {
    }
    return 0;
}
