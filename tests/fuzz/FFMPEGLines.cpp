// What ffmpeg prints holds names and titles from inside the file that it describes.

#include "foundation/files/video/FFMPEGLines.h"

#include <cstdint>

#include "foundation/base/Exceptions.h"

namespace {

using namespace tarvel;

template <class Parser>
void Try(Parser parser, const InfoLines& lines) {
    try {
        parser(lines);
    } catch (const MimeException&) {
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    InfoLines lines;
    for (auto line : std::views::split(std::string_view(reinterpret_cast<const char*>(data), size), '\n')) {
        lines.emplace_back(line.begin(), line.end());
    }
    Try(ParseFFMPEGVideoFormat, lines);
    Try(ParseFFMPEGVideoResolution, lines);
    Try(ParseFFMPEGMimeText, lines);
    Try(ParseFFMPEGNumFramesManually, lines);
    Try(ParseFFMPEGDuration, lines);
    Try(ParseFFMPEGFPS, lines);
    Try(ParseFFMPEGAudio, lines);
    return 0;
}
