// Any text that is read must be written so that it reads back the same.

#include "foundation/base/serialisation/Json.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    try {
        std::string text = tarvel::DumpJson(tarvel::ParseJson({reinterpret_cast<const char*>(data), size}));
        if (tarvel::DumpJson(tarvel::ParseJson(text)) != text) std::abort();
    } catch (const tarvel::SerialisationException&) {
    }
    return 0;
}
