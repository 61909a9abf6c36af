#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "foundation/base/Snapshot.h"

namespace tarvel {
namespace {

// The thread sanitizer makes this worth more.
TEST(Snapshot, LosesNoUpdateWhileOthersRead) {
    constexpr int kThreads = 4;
    constexpr int kUpdates = 5'000;
    Snapshot<int> snapshot(std::make_shared<int>(0));
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) {
        threads.emplace_back([&] {
            for (int n = 0; n < kUpdates; ++n) {
                int before = *snapshot.Load();
                snapshot.Update([](const auto& old) { return std::make_shared<int>(*old + 1); });
                EXPECT_GT(*snapshot.Load(), before);
            }
        });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(*snapshot.Exchange(nullptr), kThreads * kUpdates);
    EXPECT_EQ(snapshot.Load(), nullptr);
}

}  // namespace
}  // namespace tarvel
