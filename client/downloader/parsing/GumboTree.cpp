#include "client/downloader/parsing/GumboTree.h"

#include <cstdlib>
#include <ctime>
#include <dlfcn.h>
#include <utility>

#include "foundation/base/Exceptions.h"

namespace tarvel::client {

namespace {

// Ordinary pages need about 15 times their size, and a twentieth of a second for each megabyte.
constexpr size_t MAX_MEMORY = size_t{1} << 30;
constexpr double SECONDS_FOR_ANY_PAGE = 2;
constexpr double SECONDS_PER_BYTE = 0.5e-6;
constexpr uintptr_t MAX_STACK_USE = 256 * 1024;

thread_local GumboTree* tree_being_parsed = nullptr;

// Processor time, unlike the time of day, does not depend on how busy the machine is.
double GetThreadTime() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

uintptr_t GetStackPosition() {
    return reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
}

}  // namespace

GumboTree::GumboTree(std::string_view html)
    : deadline_(GetThreadTime() + SECONDS_FOR_ANY_PAGE + SECONDS_PER_BYTE * static_cast<double>(html.size())),
      stack_limit_(GetStackPosition() - MAX_STACK_USE) {
    if (html.size() > MAX_MEMORY) throw ParseException("the page is too large");
    if (html.starts_with("\xEF\xBB\xBF")) html.remove_prefix(3);

    GumboOptions options = kGumboDefaultOptions;
    options.allocator = Allocate;
    options.deallocator = Free;
    options.userdata = this;
    options.max_errors = 0;  // each would hold a copy of the stack of open tags

    // An exception must not unwind through C code. The jump skips only gumbo's frames, whose memory is in the list.
    if (setjmp(on_failure_) != 0) {
        tree_being_parsed = nullptr;
        FreeAll();
        throw ParseException(failure_);
    }
    tree_being_parsed = this;
    output_ = gumbo_parse_with_options(&options, html.empty() ? "" : html.data(), html.size());
    tree_being_parsed = nullptr;
}

void GumboTree::HandleFailedAssertion() {
    if (tree_being_parsed) tree_being_parsed->Abandon("the page's tags are too badly nested");
}

void* GumboTree::Allocate(void* tree, size_t size) {
    auto& self = *static_cast<GumboTree*>(tree);
    if (++self.num_allocations_ % 512 == 0 && GetThreadTime() > self.deadline_) {
        self.Abandon("the page is too convoluted");
    }
    size += sizeof(Block);
    self.size_ += size;
    auto* block = self.size_ > MAX_MEMORY ? nullptr : static_cast<Block*>(std::malloc(size));
    if (!block) self.Abandon("the page needs too much memory");
    *block = {&self.blocks_, self.blocks_.next, size};
    block->next->previous = block;
    self.blocks_.next = block;
    return block + 1;
}

void GumboTree::Free(void* tree, void* memory) {
    auto& self = *static_cast<GumboTree*>(tree);
    // A <frameset> makes gumbo free the body in the middle of the parse. That recursion comes here on every level.
    if (GetStackPosition() < self.stack_limit_) self.Abandon("the page's tags are too deeply nested");
    if (!memory) return;
    Block* block = static_cast<Block*>(memory) - 1;
    block->previous->next = block->next;
    block->next->previous = block->previous;
    self.size_ -= block->size;
    std::free(block);
}

void GumboTree::Abandon(const char* reason) {
    failure_ = reason;
    std::longjmp(on_failure_, 1);
}

void GumboTree::FreeAll() {
    for (Block* block = blocks_.next; block != &blocks_;) std::free(std::exchange(block, block->next));
}

}  // namespace tarvel::client

// Debian builds gumbo with its assertions on, so a page could abort the client. This definition takes the place of the
// C library's for the whole process, and passes on every failure that is not gumbo's.
extern "C" void __assert_fail(const char* assertion, const char* file, unsigned line, const char* function) noexcept {
    tarvel::client::GumboTree::HandleFailedAssertion();
    if (void* original = dlsym(RTLD_NEXT, "__assert_fail")) {
        reinterpret_cast<decltype(&__assert_fail)>(original)(assertion, file, line, function);
    }
    std::abort();
}
