// Any object that is read must be written so that it reads back the same.

#include <cstdlib>

#include "client/core/RegisterCoreObjects.h"
#include "client/downloader/network/RegisterLoginObjects.h"
#include "client/downloader/parsing/RegisterParsingObjects.h"
#include "client/media/RegisterMediaObjects.h"
#include "foundation/base/serialisation/RegisterBaseObjects.h"
#include "foundation/base/serialisation/Serialisable.h"
#include "foundation/network/RegisterNetworkObjects.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    tarvel::RegisterBaseObjects();
    tarvel::RegisterNetworkObjects();
    tarvel::client::RegisterCoreObjects();
    tarvel::client::RegisterMediaObjects();
    tarvel::client::RegisterParsingObjects();
    tarvel::client::RegisterLoginObjects();
    tarvel::SerialisablePtr object;
    try {
        object = tarvel::CreateFromString({reinterpret_cast<const char*>(data), size});
    } catch (const tarvel::TarvelException&) {
        return 0;
    }
    std::string text = object->DumpToString();
    if (tarvel::CreateFromString(text)->DumpToString() != text) std::abort();
    if (object->Duplicate()->DumpToString() != text) std::abort();
    return 0;
}
