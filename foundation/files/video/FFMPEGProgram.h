#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "foundation/base/Exceptions.h"
#include "foundation/runtime/system/Processes.h"

namespace tarvel {

// How ffmpeg is started.

inline constexpr double MAX_FFMPEG_WAIT = 60;  // seconds for the next piece of decoded data

// For "-map": the stream whose size is recorded, if there is one. By itself ffmpeg would choose the largest.
inline constexpr const char* FIRST_VIDEO_STREAM = "0:V:0?";

// Returns the ffmpeg in the installation's bin folder, or else the one on the search path.
std::string GetFFMPEGPath();
void UseSystemFFMPEG();  // from now on always the one on the search path

// A file as an argument: absolute, so that no name can pass for an option or another protocol.
std::string MakeFFMPEGInput(const std::filesystem::path& path);

// ffmpeg could not be started, does not work, or was killed, as at the end of a session or for want of memory. That is
// no verdict on the file.
TARVEL_EXCEPTION(FFMPEGFaultException, DataMissing);
void CheckFFMPEGWasNotKilled(std::optional<int> exit_code);  // throws if this exit code says that it was

// Starts decoding to standard output. When ffmpeg is missing, this throws an FFMPEGFaultException with the text.
std::unique_ptr<ChildProcess> StartFFMPEG(std::vector<std::string> arguments, const std::string& text_when_missing);
// Call this when the output of such a process ends early: it tells a fault of ffmpeg from the end of the film.
void CheckDecoderWorked(ChildProcess& decoder);

}  // namespace tarvel
