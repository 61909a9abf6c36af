#include "foundation/files/images/PixelArray.h"

#include <cstdlib>
#include <new>
#include <sys/mman.h>

namespace tarvel {

namespace {

// Asks for large pages inside the memory: getting the usual small ones takes longer than decoding a picture into them.
std::shared_ptr<uint8_t[]> Own(void* memory, size_t size) {
    if (!memory) throw std::bad_alloc();
    constexpr uintptr_t LARGE_PAGE = 2 << 20;
    const auto start = reinterpret_cast<uintptr_t>(memory);
    const uintptr_t first = (start + LARGE_PAGE - 1) / LARGE_PAGE * LARGE_PAGE;
    const uintptr_t last = (start + size) / LARGE_PAGE * LARGE_PAGE;
    if (first < last) madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
    return {static_cast<uint8_t*>(memory), std::free};
}

}  // namespace

std::shared_ptr<uint8_t[]> AllocatePixels(size_t size) {
    return Own(std::malloc(std::max<size_t>(size, 1)), size);
}

std::shared_ptr<uint8_t[]> AllocateEmptyPixels(size_t size) {
    return Own(std::calloc(std::max<size_t>(size, 1), 1), size);
}

}  // namespace tarvel
