#include "foundation/files/video/FFMPEGProgram.h"

#include <csignal>

#include "foundation/base/model/Constants.h"

namespace tarvel {

namespace {

std::atomic<bool> use_system_ffmpeg{false};

}  // namespace

void UseSystemFFMPEG() {
    use_system_ffmpeg = true;
}

std::string GetFFMPEGPath() {
    const auto path = GetInstallation().bin_dir / (PLATFORM_WINDOWS ? "ffmpeg.exe" : "ffmpeg");
    std::error_code ignored;
    return !use_system_ffmpeg && std::filesystem::exists(path, ignored) ? path : path.filename();
}

std::string MakeFFMPEGInput(const std::filesystem::path& path) {
    return std::filesystem::absolute(path);
}

std::unique_ptr<ChildProcess> StartFFMPEG(std::vector<std::string> arguments, const std::string& text_when_missing) {
    arguments.insert(arguments.begin(), GetFFMPEGPath());
    try {
        return std::make_unique<ChildProcess>(arguments);
    } catch (const FileMissingException&) {
        throw FFMPEGFaultException(text_when_missing);
    }
}

void CheckDecoderWorked(ChildProcess& decoder) {
    const std::optional<int> exit_code = decoder.WaitForExit(1);
    CheckFFMPEGWasNotKilled(exit_code);
    if (exit_code == 127) throw FFMPEGFaultException("FFMPEG does not work!");  // one of its libraries is missing
}

// It catches the signals that it can, and then exits with 255.
void CheckFFMPEGWasNotKilled(std::optional<int> exit_code) {
    if (exit_code == 128 + SIGKILL || exit_code == 128 + SIGTERM || exit_code == 255)
        throw FFMPEGFaultException("FFMPEG was killed!");
}

}  // namespace tarvel
