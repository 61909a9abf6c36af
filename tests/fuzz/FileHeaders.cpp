// The headers that are read by our own code, without any decoder.

#include <cstdint>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/ExifOrientation.h"
#include "foundation/files/reading/FileTypes.h"
#include "foundation/files/video/SWFHeader.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    tarvel::FindMagicMime({data, size});
    tarvel::ReadExifOrientation({data, size});
    std::vector<uint8_t> bytes(data, data + size);
    try {
        tarvel::SWFHeader::parse(bytes);
    } catch (const tarvel::MimeException&) {
    }
    return 0;
}
