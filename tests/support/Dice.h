#pragma once

#include <random>
#include <unistd.h>

#include <gtest/gtest.h>

namespace tarvel::test {

// The seed of a random test: 0, or another one in each run that shuffles the tests. To replay a failure:
//
//     test_client_db --gtest_filter='RandomFileStore*' --gtest_shuffle --gtest_random_seed=SEED
inline unsigned GetRunSeed() {
    return static_cast<unsigned>(GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() : 0);
}

// For one thread. The same seed always gives the same numbers.
class Dice {
public:
    explicit Dice(unsigned seed) : random_(seed) {}

    int Below(int limit) { return static_cast<int>(random_() % static_cast<unsigned>(limit)); }
    bool OneIn(int count) { return Below(count) == 0; }
    template <class List>
    auto& Pick(List& list) {
        return list[static_cast<size_t>(Below(static_cast<int>(std::size(list))))];
    }
    void Pause(int most_milliseconds) { usleep(static_cast<useconds_t>(Below(most_milliseconds * 1000))); }

private:
    std::mt19937 random_;
};

}  // namespace tarvel::test
