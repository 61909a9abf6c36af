#pragma once

#include <csetjmp>
#include <cstddef>
#include <cstdint>
#include <gumbo.h>
#include <string_view>

namespace tarvel::client {

// Runs the gumbo HTML parser within limits and owns its tree. Only HtmlDocument uses it.
//
// By itself gumbo takes quadratic time and memory on hostile pages, and frees its tree recursively. So it gets an
// allocator that links all blocks into a list, checks the memory, stack and processor time used so far, and abandons
// the parse when one is too much. Some misnested tags also fail one of its assertions, which abandons the parse as
// well.
class GumboTree {
public:
    // `html` must outlive the tree. Throws ParseException when the parse is abandoned.
    explicit GumboTree(std::string_view html);
    ~GumboTree() { FreeAll(); }
    GumboTree(const GumboTree&) = delete;
    GumboTree& operator=(const GumboTree&) = delete;

    const GumboNode& GetDocument() const { return *output_->document; }

    // Does not return if this thread is inside gumbo.
    static void HandleFailedAssertion();

private:
    struct alignas(std::max_align_t) Block {
        Block* previous;
        Block* next;
        size_t size;
    };

    static void* Allocate(void* tree, size_t size);
    static void Free(void* tree, void* memory);
    [[noreturn]] void Abandon(const char* reason);
    void FreeAll();

    Block blocks_{&blocks_, &blocks_, 0};  // the head of a circular list
    size_t size_ = 0;
    size_t num_allocations_ = 0;
    double deadline_;
    uintptr_t stack_limit_;
    const char* failure_ = nullptr;
    std::jmp_buf on_failure_;
    GumboOutput* output_ = nullptr;
};

}  // namespace tarvel::client
