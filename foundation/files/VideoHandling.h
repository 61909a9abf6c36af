#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/base/Mimes.h"
#include "foundation/files/PixelArray.h"

namespace tarvel {

// Video and audio, as the external program ffmpeg describes them. All functions may be called from any thread; each
// runs a process of its own, which has ended when they return. What ffmpeg cannot read is a MimeException; a missing
// ffmpeg is a FileMissingException, and the user is told of it once in each run of the program.

// The version word, or "no ffmpeg found", "unable to execute ffmpeg" or "unknown".
std::string GetFFMPEGVersion();

struct VideoProperties {
    Resolution resolution;  // as shown: a video of an upright phone is upright
    int64_t duration = 0;   // milliseconds
    int64_t num_frames = 0;
    bool has_audio_stream = false;  // which may be silent
};
VideoProperties GetFFMPEGVideoProperties(const std::filesystem::path& path, bool force_count = false);

// By the name of the container, and in a few cases by the streams in it.
Mime GetFFMPEGMime(const std::filesystem::path& path);

bool HasVideoStream(const std::filesystem::path& path);

// Milliseconds; no value when ffmpeg cannot tell.
std::optional<int64_t> GetFFMPEGAudioDuration(const std::filesystem::path& path);

// Whether there is an audio stream that is not silent.
bool VideoHasAudio(const std::filesystem::path& path);
bool AudioIsHeard(const std::filesystem::path& path);  // the same for a file that surely has such a stream

// ---- what ffmpeg prints about a file, line by line

using InfoLines = std::vector<std::string>;

InfoLines GetFFMPEGInfoLines(const std::filesystem::path& path, bool count_frames = false,
                             bool only_first_second = false);

// These throw MimeException for lines that do not hold what they look for.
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

struct FFMPEGFPS {
    double fps = 0;
    bool confident = false;
};
FFMPEGFPS ParseFFMPEGFPS(const InfoLines& first_second_lines);

// The format of the audio stream, "unknown" when it is not named; no value without such a stream.
std::optional<std::string> ParseFFMPEGAudio(const InfoLines& lines);

}  // namespace tarvel
