#include "tests/foundation/files/Samples.h"

#include <fstream>
#include <iterator>

#include <opencv2/imgcodecs.hpp>

#include "foundation/runtime/system/Processes.h"

namespace tarvel::test {

cv::Mat MakePicture(int width, int height, int type) {
    cv::Mat picture(height, width, type, cv::Scalar(255, 255, 255, 255));
    picture(cv::Rect(0, 0, width / 2, height / 2)) = cv::Scalar(0, 0, 255, 255);
    picture(cv::Rect(width / 2, 0, width - width / 2, height / 2)) = cv::Scalar(0, 255, 0, 255);
    picture(cv::Rect(0, height / 2, width / 2, height - height / 2)) = cv::Scalar(255, 0, 0, 255);
    return picture;
}

void WriteFile(const std::filesystem::path& path, std::string_view bytes) {
    std::ofstream(path, std::ios::binary) << bytes;
}

std::string ReadFile(const std::filesystem::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void WritePicture(const std::filesystem::path& path, const cv::Mat& picture, const std::vector<int>& settings) {
    ASSERT_TRUE(cv::imwrite(path, picture, settings));
}

cv::Mat DecodePicture(const Bytes& bytes) {
    return cv::imdecode(std::vector<uint8_t>(bytes.udata(), bytes.udata() + bytes.size()), cv::IMREAD_UNCHANGED);
}

std::string RunProgram(const std::vector<std::string>& arguments) {
    const auto result = RunProcess(arguments);
    EXPECT_EQ(result.exit_code, 0) << result.errors;
    return result.output;
}

void RunFFMPEG(const std::string& arguments, const std::filesystem::path& path) {
    std::vector<std::string> command = {"ffmpeg", "-y", "-loglevel", "error"};
    std::istringstream words(arguments);
    command.insert(command.end(), std::istream_iterator<std::string>(words), {});
    command.push_back(path);
    RunProgram(command);
}

std::string Number(uint64_t number, int size) {
    std::string bytes;
    for (int i = 0; i < size; ++i, number >>= 8) bytes += static_cast<char>(number);
    return bytes;
}

}  // namespace tarvel::test
