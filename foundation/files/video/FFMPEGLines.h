#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/files/images/PixelArray.h"

namespace tarvel {

// These are ffmpeg's output lines about a file. They repeat names and titles from the file, so they are untrusted.
using InfoLines = std::vector<std::string>;

// These throw MimeException when the lines do not hold what they look for.
std::string_view ParseFFMPEGVideoLine(const InfoLines& lines);
bool ParseFFMPEGHasVideo(const InfoLines& lines);
std::string ParseFFMPEGVideoFormat(const InfoLines& lines);
Resolution ParseFFMPEGVideoResolution(const InfoLines& lines);
std::string ParseFFMPEGMimeText(const InfoLines& lines);
int64_t ParseFFMPEGNumFramesManually(const InfoLines& lines);

struct FFMPEGDuration {
    std::optional<double> file;    // seconds, from time 0 on
    std::optional<double> stream;  // seconds, from the first frame on
};
FFMPEGDuration ParseFFMPEGDuration(const InfoLines& lines);

// How much of the film a run has decoded, in seconds; no value when ffmpeg does not say.
std::optional<double> ParseFFMPEGDecodedTime(const InfoLines& lines);

struct FFMPEGFPS {
    double fps = 0;
    bool confident = false;
};
FFMPEGFPS ParseFFMPEGFPS(const InfoLines& first_second_lines);

// The format of the audio stream, "unknown" when it is not named; no value without such a stream.
std::optional<std::string> ParseFFMPEGAudio(const InfoLines& lines);

}  // namespace tarvel
