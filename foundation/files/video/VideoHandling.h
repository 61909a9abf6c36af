#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "foundation/base/Bytes.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/files/images/PixelArray.h"
#include "foundation/files/video/FFMPEGLines.h"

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

// Detects the type by the container's name and, in a few cases, by its streams.
Mime GetFFMPEGMime(const std::filesystem::path& path);

bool HasVideoStream(const std::filesystem::path& path);

// Milliseconds; no value when ffmpeg cannot tell.
std::optional<int64_t> GetFFMPEGAudioDuration(const std::filesystem::path& path);

// Whether there is an audio stream that is not silent.
bool VideoHasAudio(const std::filesystem::path& path);
bool AudioIsHeard(const std::filesystem::path& path);  // the same for a file that surely has such a stream

// A hash of the encoded pictures, sounds and subtitles, without what the container says of them.
Bytes GetFFMPEGContentHash(const std::filesystem::path& path);

// What ffmpeg says of a file: without decoding it, or after decoding all or the first second of it.
InfoLines GetFFMPEGInfoLines(const std::filesystem::path& path, bool count_frames = false,
                             bool only_first_second = false);

}  // namespace tarvel
