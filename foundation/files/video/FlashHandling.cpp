#include "foundation/files/video/FlashHandling.h"

#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/files/video/SWFHeader.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

FlashProperties GetFlashProperties(const std::filesystem::path& path) {
    const SWFHeader header = SWFHeader::parse(path);
    if (header.fps == 0) throw MimeException("The flash file has a frame rate of 0!");
    return {{header.width, header.height}, int64_t{1000} * header.frames / header.fps, header.frames};
}

void RenderPageToFile(const std::filesystem::path& path, const std::filesystem::path& output, int page) {
    const char* name = PLATFORM_WINDOWS ? "swfrender_win32.exe" : PLATFORM_OSX ? "swfrender_osx" : "swfrender_linux";
    const std::vector<std::string> arguments = {GetInstallation().bin_dir / name,
                                                std::filesystem::absolute(path),
                                                "-o",
                                                std::filesystem::absolute(output),
                                                "-p",
                                                std::to_string(page)};
    try {
        const auto result = RunProcess(arguments, {.timeout = 60, .cancelled = IsThreadShuttingDown});
        if (result.exit_code != 0) throw MimeException("The swf page could not be rendered!");
    } catch (const FileMissingException&) {
        throw;
    } catch (const VetoException&) {
        CheckIfThreadShuttingDown();
        throw;
    } catch (const TarvelException&) {
        throw TarvelException("Could not render the swf page within 60 seconds!");
    }
}

}  // namespace tarvel
