#pragma once

#include <algorithm>
#include <chrono>
#include <limits>

namespace tarvel {

// How long the work takes; of several rounds, the fastest. Reads the machine's clock, not the one that tests replace.
template <class Work>
double MeasureSeconds(Work&& work, int rounds = 1) {
    double best = std::numeric_limits<double>::infinity();
    for (int round = 0; round < rounds; ++round) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

template <class Work>
double MeasureMilliseconds(Work&& work, int rounds = 1) {
    return 1000 * MeasureSeconds(work, rounds);
}

}  // namespace tarvel
