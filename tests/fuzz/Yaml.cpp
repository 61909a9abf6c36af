// Any text that is read must be written so that it reads back the same.

#include "foundation/base/serialisation/Yaml.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    tarvel::YamlValue value;
    try {
        value =
            tarvel::ParseYaml({reinterpret_cast<const char*>(data), size}, {.max_size = 100'000, .max_values = 10'000});
    } catch (const tarvel::SerialisationException&) {
        return 0;
    }
    std::string text = tarvel::DumpYaml(value);
    if (tarvel::DumpYaml(tarvel::ParseYaml(text)) != text) std::abort();
    return 0;
}
