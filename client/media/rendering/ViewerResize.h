#pragma once

#include "foundation/base/model/Mimes.h"
#include "foundation/files/images/PixelArray.h"

namespace tarvel {
enum class Interpolation;
}

namespace tarvel::client {

class ClientOptions;

struct PixelRect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    friend bool operator==(const PixelRect&, const PixelRect&) = default;
};

// Resizes with the zoom quality that the user chose for the file type. Returns the array itself when it has that size.
PixelArray ResizePixelArrayForMediaViewer(Mime mime, const PixelArray& array, Resolution target,
                                          const ClientOptions& options);

// The part `visible` of what the function above would return; time and memory do not grow with the zoom. The part is
// clipped to the target, and the result is empty when nothing is left of it.
PixelArray ResizePixelArrayForMediaViewer(Mime mime, const PixelArray& array, Resolution target, PixelRect visible,
                                          const ClientOptions& options);
// The same with a given interpolation.
PixelArray ResizeVisiblePart(const PixelArray& array, Resolution target, PixelRect visible,
                             Interpolation interpolation);

}  // namespace tarvel::client
