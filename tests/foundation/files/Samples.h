#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include <opencv2/core/mat.hpp>

#include "foundation/base/Bytes.h"

// Small files of every kind, made on the spot.

namespace tarvel::test {

// Four fields, in blue, green, red order: red and green above, blue and white below.
cv::Mat MakePicture(int width, int height, int type = CV_8UC3);

void WriteFile(const std::filesystem::path& path, std::string_view bytes);
std::string ReadFile(const std::filesystem::path& path);

// Encodes with OpenCV; the extension chooses the format.
void WritePicture(const std::filesystem::path& path, const cv::Mat& picture, const std::vector<int>& settings = {});

cv::Mat DecodePicture(const Bytes& bytes);

// What a program prints.
std::string RunProgram(const std::vector<std::string>& arguments);

// Runs ffmpeg with these arguments, separated by blanks, and the path at their end.
void RunFFMPEG(const std::string& arguments, const std::filesystem::path& path);

// Little-endian numbers, for headers.
std::string Number(uint64_t number, int size);

}  // namespace tarvel::test
