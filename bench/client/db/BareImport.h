#pragma once

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include <opencv2/imgcodecs.hpp>
#include <opencv2/imgproc.hpp>
#include <openssl/evp.h>

#include "bench/Stopwatch.h"

// The floor for imports: pictures, and the work on their bytes as a short program would do it.

namespace tarvel::client::bench {

// Writes "0.jpg", "1.jpg" and so on, which differ for each seed.
inline void WritePictures(const std::filesystem::path& folder, int count, int seed, cv::Size size = {640, 480}) {
    cv::RNG random(static_cast<uint64_t>(seed) + 1);
    for (int i = 0; i < count; ++i) {
        cv::Mat shapes(48, 64, CV_8UC3), picture;
        random.fill(shapes, cv::RNG::UNIFORM, 0, 255);
        cv::resize(shapes, picture, size, 0, 0, cv::INTER_CUBIC);
        cv::imwrite(folder / (std::to_string(i) + ".jpg"), picture);
    }
}

// How long several threads need for all pictures together.
template <class Work>
double Share(int num_threads, const std::filesystem::path& pictures, int count, const Work& work) {
    return MeasureSeconds([&] {
        std::vector<std::thread> threads;
        for (int thread = 0; thread < num_threads; ++thread) {
            threads.emplace_back([&, thread] {
                for (int i = thread; i < count; i += num_threads) work(pictures / (std::to_string(i) + ".jpg"));
            });
        }
        for (std::thread& thread : threads) thread.join();
    });
}

// Hashing, copying and shrinking.
inline void DoBareWork(const std::filesystem::path& source, const std::filesystem::path& target) {
    std::ifstream file(source, std::ios::binary);
    const std::string content(std::istreambuf_iterator(file), {});
    for (const EVP_MD* digest : {EVP_sha256(), EVP_md5(), EVP_sha1(), EVP_sha512()}) {
        unsigned char hash[EVP_MAX_MD_SIZE];
        EVP_Digest(content.data(), content.size(), hash, nullptr, digest, nullptr);
    }
    std::filesystem::copy_file(source, target / source.filename());
    cv::Mat small;
    cv::resize(cv::imread(source), small, {150, 112}, 0, 0, cv::INTER_AREA);
    cv::imwrite(target / (source.stem().string() + ".small.jpg"), small);
}

}  // namespace tarvel::client::bench
