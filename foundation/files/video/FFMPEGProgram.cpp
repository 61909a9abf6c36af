#include "foundation/files/video/FFMPEGProgram.h"

#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"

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
        ShowText(text_when_missing);
        throw;
    }
}

}  // namespace tarvel
