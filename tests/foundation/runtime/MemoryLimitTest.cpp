#include <atomic>
#include <thread>

#include <gtest/gtest.h>

#include "foundation/runtime/threads/MemoryLimit.h"

namespace tarvel {
namespace {

TEST(MemoryLimit, EveryoneIsServedAndNeverMoreThanTheTotal) {
    constexpr int64_t TOTAL = 10;
    MemoryLimit limit(TOTAL);
    std::atomic<int64_t> taken{0};
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 8; ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 500; ++i) {
                const int64_t amount = (thread + i) % 13;  // some exceed the total
                const auto share = limit.Take(amount);
                EXPECT_LE(taken += std::min(amount, TOTAL), TOTAL);
                taken -= std::min(amount, TOTAL);
            }
        });
    }
}

}  // namespace
}  // namespace tarvel
