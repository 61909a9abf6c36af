// Runs a fuzz target without libFuzzer: over a few small inputs that break careless readers, then over every file in
// the folders and files named on the command line.

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "tests/support/SanitizerOptions.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

namespace {

void Run(const std::string& input) {
    // An exact copy on the heap lets the address sanitizer see a read past the end.
    const std::vector<std::uint8_t> bytes(input.begin(), input.end());
    LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
}

void RunFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    std::printf("%s\n", path.c_str());
    std::fflush(stdout);  // the last line names the culprit of a crash
    Run({std::istreambuf_iterator<char>(file), {}});
}

}  // namespace

int main(int argc, char** argv) {
    Run("");
    for (int byte = 0; byte < 256; ++byte) {
        Run(std::string(1, static_cast<char>(byte)));
        Run(std::string(10'000, static_cast<char>(byte)));
    }
    for (int i = 1; i < argc; ++i) {
        if (std::filesystem::is_directory(argv[i])) {
            for (const auto& entry : std::filesystem::recursive_directory_iterator(argv[i])) {
                if (entry.is_regular_file()) RunFile(entry.path());
            }
        } else if (std::filesystem::exists(argv[i])) {
            RunFile(argv[i]);
        }
    }
}
