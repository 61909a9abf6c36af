// Reading options as drawing loops do, beside reading one atomic: by one thread, and by four while a fifth changes
// them.

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <thread>
#include <vector>

#include "client/core/options/ClientOptions.h"

namespace {

using namespace tarvel::client;

template <class Read>
double MeasureNanoseconds(const Read& read) {
    constexpr int COUNT = 5'000'000;
    auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < COUNT; ++i) {
        int64_t value = read();
        asm volatile("" : : "r"(value));
    }
    std::chrono::duration<double, std::nano> time = std::chrono::steady_clock::now() - start;
    return time.count() / COUNT;
}

}  // namespace

int main() {
    ClientOptions options;
    std::atomic<int64_t> floor{1};
    auto print = [](const char* name, double time) { std::printf("%-48s %6.1f ns\n", name, time); };
    auto read_boolean = [&] { return options.GetBoolean("show_namespaces"); };

    print("floor: an atomic number", MeasureNanoseconds([&] { return floor.load(std::memory_order_acquire); }));
    print("boolean", MeasureNanoseconds(read_boolean));
    print("integer", MeasureNanoseconds([&] { return options.GetInteger("thumbnail_border"); }));
    print("text", MeasureNanoseconds([&] { return options.GetString("namespace_connector").size(); }));
    print("colour", MeasureNanoseconds([&] { return options.GetColour(COLOUR_THUMB_BORDER).red; }));

    std::atomic<bool> done{false};
    std::jthread writer([&] {
        while (!done) {
            options.FlipBoolean("advanced_mode");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    std::vector<double> times(4);
    {
        std::vector<std::jthread> readers;
        for (double& time : times) readers.emplace_back([&] { time = MeasureNanoseconds(read_boolean); });
    }
    done = true;
    print("boolean, four threads, 1000 changes a second", *std::max_element(times.begin(), times.end()));

    print(
        "changing one", 1e9 / [&] {
            auto start = std::chrono::steady_clock::now();
            for (int i = 0; i < 1000; ++i) options.SetInteger("thumbnail_border", i);
            return 1000 / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        }());
}
