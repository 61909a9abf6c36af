// Whole picture files of any still type, named by their first bytes as in the programs.

#include <cstdint>
#include <cstdlib>
#include <sys/mman.h>
#include <unistd.h>

#include "foundation/base/Exceptions.h"
#include "foundation/files/FileInspector.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/reading/FileTypes.h"
#include "foundation/files/reading/InputFile.h"

using namespace tarvel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const int file = memfd_create("picture", 0);
    static const std::string path = "/proc/self/fd/" + std::to_string(file);
    if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != static_cast<ssize_t>(size)) std::abort();

    auto mime = FindMagicMime({data, size});
    if (mime == UNDETERMINED_PNG) {
        IsAnimatedPNG(InputFile(path));
        mime = IMAGE_PNG;
    }
    if (!mime || !Contains(IMAGES, *mime)) return 0;
    try {
        FileInspector inspector(
            path, {.mime = mime, .thumbnail_bounding_box = Resolution{20, 20}, .perceptual_hashes = true});
        if (inspector.IsDecompressionBomb()) return 0;
        inspector.GetFileInfo();
        inspector.GetThumbnailBytes();
        if (mime == IMAGE_JPEG) GetJPEGQuantizationQualityEstimate(path);
    } catch (const MimeException&) {
    }
    return 0;
}
