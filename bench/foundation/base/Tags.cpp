// Cleaning tags and sorting names, each beside the least that such work could cost.

#include "foundation/base/text/Tags.h"

#include <algorithm>
#include <cstdio>
#include <random>

#include "bench/Stopwatch.h"
#include "foundation/base/Clock.h"

using namespace tarvel;

namespace {

std::vector<std::string> MakeTexts(size_t count, const std::vector<std::string>& words) {
    std::mt19937 random(1);
    std::vector<std::string> texts;
    for (size_t i = 0; i < count; ++i) {
        texts.push_back(words[random() % words.size()] + ":" + words[random() % words.size()] + " " +
                        words[random() % words.size()] + " " + std::to_string(random() % 1000));
    }
    return texts;
}

void CleanAll(const char* what, const std::vector<std::string>& tags) {
    size_t bytes = 0;
    double floor = MeasureSeconds(
        [&] {
            for (const std::string& tag : tags) {
                std::string copy = tag;
                for (char& byte : copy) byte = static_cast<char>(std::tolower(static_cast<unsigned char>(byte)));
                bytes += copy.size();
            }
        },
        5);
    double time = MeasureSeconds(
        [&] {
            for (const std::string& tag : tags) bytes += CleanTag(tag).size();
        },
        5);
    auto count = static_cast<double>(tags.size());
    std::printf("%-24s %6.2f million/s   copied and lower-cased by bytes: %6.2f million/s\n", what, count / time / 1e6,
                count / floor / 1e6);
    if (bytes == 0) std::puts("");  // keeps the work from being left out
}

}  // namespace

int main() {
    CleanAll("tags cleaned, ASCII", MakeTexts(200000, {"Series", "blue", " eyes", "character", "The", "page"}));
    CleanAll("tags cleaned, Unicode", MakeTexts(200000, {"Серия", "blå", "キャラクター", "character", "Ö", "page"}));

    const auto names = MakeTexts(100000, {"IMG", "holiday", "Scan", "page"});
    double plain = MeasureSeconds(
        [&] {
            auto copy = names;
            std::sort(copy.begin(), copy.end());
        },
        5);
    double human = MeasureSeconds(
        [&] {
            auto copy = names;
            HumanTextSort(copy);
        },
        5);
    std::printf("%-24s %6.3f s           sorted by bytes: %6.3f s\n", "100,000 names sorted", human, plain);
}
