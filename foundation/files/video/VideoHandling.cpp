#include "foundation/files/video/VideoHandling.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"
#include "foundation/files/video/FFMPEGProgram.h"
#include "foundation/runtime/system/Processes.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel {

namespace {

constexpr double MAX_RUN = 900;  // seconds; decoding a whole long film to count its frames takes minutes
constexpr int64_t MAX_COUNTED_FRAMES = 2400;
constexpr int64_t MAX_COUNTED_SIZE = 134'217'728;  // bytes

std::atomic<bool> missing_shown{false};
std::atomic<bool> silence_shown{false};

ProcessResult Run(const std::vector<std::string>& arguments) {
    try {
        ProcessResult result = RunProcess(arguments, {.timeout = MAX_RUN, .cancelled = IsThreadShuttingDown});
        CheckFFMPEGWasNotKilled(result.exit_code);
        return result;
    } catch (const CancelledException&) {
        CheckIfThreadShuttingDown();
        throw;
    }
}

void LogRun(const std::vector<std::string>& arguments, const ProcessResult& result) {
    DebugPrint(
        fmt::format("This run of ffmpeg gave an answer that could not be understood: {}\n{}Output:\n{}\nErrors:\n{}",
                    fmt::join(arguments, " "), DescribeSubprocessEnv(), result.output, result.errors));
}

// At every line feed, carriage return, or both together. ffmpeg ends its progress lines with the second.
InfoLines SplitLines(std::string_view text) {
    InfoLines lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        lines.push_back(ReplaceInvalidUTF8(text.substr(0, end)));
        text.remove_prefix(std::min(end + (text.substr(end).starts_with("\r\n") ? 2 : 1), text.size()));
    }
    return lines;
}

void CheckLines(const InfoLines& lines) {
    if (lines.empty()) throw MimeException("Could not parse that file--no FFMPEG output given.");
    // While it opens a file, its exit code does not tell.
    if (lines.back().starts_with("Exiting normally, received signal")) throw FFMPEGFaultException("FFMPEG was killed!");
    if (HasText(lines.back(), "No such file or directory")) throw FileMissingException("File not found!");
    if (HasText(lines.back(), "Invalid data")) throw MimeException("FFMPEG could not parse.");
}

Mime GetMatroskaMime(const InfoLines& lines) {
    if (!ParseFFMPEGHasVideo(lines)) return VIDEO_MKV;
    const std::string video = ParseFFMPEGVideoFormat(lines);
    const std::string audio = ParseFFMPEGAudio(lines).value_or("opus");
    const bool for_the_web =
        (HasText(video, "vp8") || HasText(video, "vp9")) && (HasText(audio, "vorbis") || HasText(audio, "opus"));
    return for_the_web ? VIDEO_WEBM : VIDEO_MKV;
}

}  // namespace

std::string GetFFMPEGVersion() {
    const std::vector<std::string> arguments = {GetFFMPEGPath(), "-version"};
    ProcessResult result;
    try {
        result = Run(arguments);
    } catch (const FileMissingException&) {
        return "no ffmpeg found";
    } catch (const TarvelException&) {
        ShowException();
        return "unable to execute ffmpeg";
    }
    constexpr std::string_view start = "ffmpeg version ";
    const std::string_view line = std::string_view(result.output).substr(0, result.output.find_first_of("\r\n"));
    if (line.starts_with(start)) {
        const size_t end = line.find(' ', start.size());
        if (end != std::string_view::npos) return std::string(line.substr(start.size(), end - start.size()));
    }
    ShowText("The version that ffmpeg gave could not be understood! More debug info has been written to the log.");
    LogRun(arguments, result);
    return "unknown";
}

InfoLines GetFFMPEGInfoLines(const std::filesystem::path& path, bool count_frames, bool only_first_second) {
    std::vector<std::string> arguments = {GetFFMPEGPath()};
    if (only_first_second) arguments.insert(arguments.end(), {"-t", "1"});
    arguments.insert(arguments.end(), {"-i", MakeFFMPEGInput(path)});
    if (count_frames) {
        arguments.insert(arguments.end(), {"-map", FIRST_VIDEO_STREAM, "-vf", "scale=-2:120", "-an", "-f", "null",
                                           PLATFORM_WINDOWS ? "NUL" : "/dev/null"});
    }

    ProcessResult result;
    try {
        result = Run(arguments);
    } catch (const FileMissingException& error) {
        if (!missing_shown.exchange(true)) {
            ShowText(fmt::format(
                "FFMPEG, which tarvel uses to parse and render video, was not found! {} You can check your current "
                "FFMPEG status through help->about.",
                PLATFORM_WINDOWS ? "You are on Windows, so there should be a copy of ffmpeg.exe in your "
                                   "install_dir/bin folder. If not, please check if your anti-virus has removed "
                                   "it and restore it through a new install."
                                 : "It can be installed with your system's packages, or you can put a static "
                                   "ffmpeg build into the bin folder of your installation."));
        }
        throw FFMPEGFaultException(fmt::format(
            "Cannot interact with video because FFMPEG not found--are you sure it is installed? Full error: {}",
            error.what()));
    }
    if (result.errors.empty()) {
        if (!silence_shown.exchange(true)) {
            ShowText(
                "FFMPEG, which tarvel uses to parse and render video, did not return any data on a recent file "
                "metadata check! More debug info has been written to the log. You can check this info again through "
                "help->about.");
            LogRun(arguments, result);
        }
        throw FFMPEGFaultException("Cannot interact with video because FFMPEG did not return any content.");
    }
    if (!HasText(result.errors, "ffmpeg version")) {
        throw FFMPEGFaultException("FFMPEG does not work: " + ReplaceInvalidUTF8(CutToCodePoints(result.errors, 1024)));
    }
    auto lines = SplitLines(result.errors);
    CheckLines(lines);
    return lines;
}

Bytes GetFFMPEGContentHash(const std::filesystem::path& path) {
    std::vector<std::string> arguments = {GetFFMPEGPath(), "-i", MakeFFMPEGInput(path)};
    for (const char* stream : {"0:V?", "0:a?", "0:s?"}) arguments.insert(arguments.end(), {"-map", stream});
    arguments.insert(arguments.end(), {"-c", "copy", "-f", "hash", "-hash", "murmur3", "-"});
    const ProcessResult result = Run(arguments);
    constexpr std::string_view start = "murmur3=";
    if (result.exit_code != 0 || !result.output.starts_with(start)) throw MimeException("FFMPEG could not parse.");
    return Bytes::FromHex(std::string_view(result.output).substr(start.size()));
}

VideoProperties GetFFMPEGVideoProperties(const std::filesystem::path& path, bool force_count) {
    const InfoLines lines = GetFFMPEGInfoLines(path, true, true);
    if (!ParseFFMPEGHasVideo(lines)) throw MimeException("File did not appear to have a video stream!");
    VideoProperties result;
    result.resolution = ParseFFMPEGVideoResolution(lines);
    result.has_audio_stream = ParseFFMPEGAudio(lines).has_value();
    const FFMPEGDuration durations = ParseFFMPEGDuration(lines);
    const FFMPEGFPS rate = ParseFFMPEGFPS(lines);

    double duration = durations.stream.value_or(0);
    const double estimate = duration * rate.fps;
    result.num_frames = static_cast<int64_t>(estimate);
    bool count = force_count || !durations.stream;
    if (result.num_frames < MAX_COUNTED_FRAMES &&
        static_cast<int64_t>(std::filesystem::file_size(path)) < MAX_COUNTED_SIZE) {
        count |=
            !rate.confident || static_cast<double>(result.num_frames) != estimate || durations.file != durations.stream;
    }
    if (count) {
        const InfoLines whole_lines = GetFFMPEGInfoLines(path, true);
        result.num_frames = ParseFFMPEGNumFramesManually(whole_lines);
        // What was recorded as a stream does not say how long it is.
        if (!durations.stream) duration = ParseFFMPEGDecodedTime(whole_lines).value_or(0);
        if (duration == 0) {
            duration = static_cast<double>(result.num_frames) / (rate.confident ? rate.fps : 24);
        } else if (result.num_frames > 1) {
            // Frames that last for different times, or end before the sound, are repeated when the film is played.
            result.num_frames = std::max(result.num_frames, static_cast<int64_t>(duration * rate.fps));
        }
    }
    result.duration = static_cast<int64_t>(duration * 1000);
    return result;
}

Mime GetFFMPEGMime(const std::filesystem::path& path) {
    const InfoLines lines = GetFFMPEGInfoLines(path);
    std::string name;
    try {
        name = ParseFFMPEGMimeText(lines);
    } catch (const MimeException&) {
        return APPLICATION_UNKNOWN;
    }
    if (HasText(name, "matroska") || HasText(name, "webm")) return GetMatroskaMime(lines);
    if (name == "mpeg" || name == "mpegvideo" || name == "mpegts") return VIDEO_MPEG;
    if (name == "flac") return AUDIO_FLAC;
    if (name == "mp3") return AUDIO_MP3;
    if (HasText(name, "mp4")) return VIDEO_MP4;
    if (name == "ogg") return AUDIO_OGG;
    if (name == "asf") return ParseFFMPEGHasVideo(lines) ? VIDEO_WMV : AUDIO_WMA;
    return APPLICATION_UNKNOWN;
}

bool HasVideoStream(const std::filesystem::path& path) {
    return ParseFFMPEGHasVideo(GetFFMPEGInfoLines(path));
}

std::optional<int64_t> GetFFMPEGAudioDuration(const std::filesystem::path& path) {
    const auto duration = ParseFFMPEGDuration(GetFFMPEGInfoLines(path)).file;
    if (!duration) return {};
    return static_cast<int64_t>(*duration * 1000);
}

bool VideoHasAudio(const std::filesystem::path& path) {
    return ParseFFMPEGAudio(GetFFMPEGInfoLines(path)).has_value() && AudioIsHeard(path);
}

bool AudioIsHeard(const std::filesystem::path& path) {
    const auto decoder = StartFFMPEG({"-i", MakeFFMPEGInput(path), "-loglevel", "quiet", "-f", "s16le", "-"},
                                     "Cannot render audio--FFMPEG not found!");
    std::vector<std::byte> samples(65536);
    // A few bytes can hold days of silence.
    for (const double deadline = GetNowPrecise() + MAX_RUN; GetNowPrecise() < deadline;) {
        CheckIfThreadShuttingDown();
        const size_t size = decoder->Read(samples, MAX_FFMPEG_WAIT);
        // Silence swings between the smallest steps up and down from 0.
        const auto heard = [](std::byte value) { return value != std::byte{0x00} && value != std::byte{0xFF}; };
        if (std::any_of(samples.begin(), samples.begin() + static_cast<ptrdiff_t>(size), heard)) return true;
        if (size < samples.size()) {
            CheckDecoderWorked(*decoder);
            return false;
        }
    }
    return false;
}

}  // namespace tarvel
