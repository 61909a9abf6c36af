#include "foundation/files/images/PixelArray.h"

#include <new>
#include <sys/mman.h>

namespace tarvel {

namespace {

// Freed buffers of this size go back to the system at once. The heap would keep them, in a part for each thread, and
// grow by hundreds of megabytes while the user looks through photographs.
constexpr size_t MIN_MAPPED_SIZE = 4 << 20;

// Asks for large pages inside the memory: getting the usual small ones takes longer than decoding a picture into them.
void AskForLargePages(uint8_t* memory, size_t size) {
    constexpr uintptr_t LARGE_PAGE = 2 << 20;
    const auto start = reinterpret_cast<uintptr_t>(memory);
    const uintptr_t first = (start + LARGE_PAGE - 1) / LARGE_PAGE * LARGE_PAGE;
    const uintptr_t last = (start + size) / LARGE_PAGE * LARGE_PAGE;
    if (first < last) madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
}

std::shared_ptr<uint8_t[]> MapPixels(size_t size) {
    void* mapped = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapped == MAP_FAILED) throw std::bad_alloc();
    auto* memory = static_cast<uint8_t*>(mapped);
    AskForLargePages(memory, size);
    return {memory, [size](uint8_t* pixels) { munmap(pixels, size); }};
}

}  // namespace

std::shared_ptr<uint8_t[]> AllocatePixels(size_t size) {
    return size < MIN_MAPPED_SIZE ? std::shared_ptr<uint8_t[]>(new uint8_t[size]) : MapPixels(size);
}

std::shared_ptr<uint8_t[]> AllocateEmptyPixels(size_t size) {
    return size < MIN_MAPPED_SIZE ? std::shared_ptr<uint8_t[]>(new uint8_t[size]()) : MapPixels(size);
}

}  // namespace tarvel
