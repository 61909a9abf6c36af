#include "foundation/files/FileInspector.h"

#include <numeric>

#include "foundation/base/Exceptions.h"
#include "foundation/files/images/ImageHandling.h"
#include "foundation/files/images/PictureReader.h"
#include "foundation/files/images/PictureScan.h"
#include "foundation/files/reading/InputFile.h"
#include "foundation/files/video/FlashHandling.h"
#include "foundation/files/video/VideoHandling.h"

namespace tarvel {

namespace {

bool IsStillPicture(Mime mime) {
    return Contains(IMAGES, mime) && mime != IMAGE_APNG;
}

void CheckAllowed(Mime mime) {
    if (Contains(ALLOWED_MIMES, mime)) return;
    if (mime == TEXT_HTML) {
        throw MimeException("Looks like HTML -- maybe the client needs to be taught how to parse this?");
    }
    throw MimeException(mime == APPLICATION_UNKNOWN ? "Unknown filetype!" : "Filetype is not permitted!");
}

}  // namespace

FileInspector::FileInspector(std::filesystem::path path, Options options) : path_(std::move(path)), options_(options) {}

const FileHashes& FileInspector::GetHashes() {
    if (!hashes_) hashes_ = GetHashesFromPath(path_);
    return *hashes_;
}

Mime FileInspector::GetMime() {
    if (!options_.mime) options_.mime = tarvel::GetMime(path_, options_.may_be_update);
    return *options_.mime;
}

bool FileInspector::IsDecompressionBomb() {
    return Contains(DECOMPRESSION_BOMB_IMAGES, GetMime()) && tarvel::IsDecompressionBomb(path_);
}

const FileInfo& FileInspector::GetFileInfo() {
    if (!info_) info_ = Measure();
    return *info_;
}

const Bytes& FileInspector::GetThumbnailBytes() {
    if (IsStillPicture(GetMime())) DecodePicture();
    if (!thumbnail_ && options_.thumbnail_bounding_box && Contains(MIMES_WITH_THUMBNAILS, GetMime())) {
        const FileInfo& info = GetFileInfo();
        const Resolution size = {static_cast<int>(info.width.value_or(0)), static_cast<int>(info.height.value_or(0))};
        thumbnail_ =
            GenerateThumbnailBytes(path_, GetThumbnailResolution(size, *options_.thumbnail_bounding_box), info.mime,
                                   info.duration, info.num_frames, options_.thumbnail_percentage_in);
    }
    if (!thumbnail_) thumbnail_.emplace();
    return *thumbnail_;
}

const std::set<Bytes>& FileInspector::GetPerceptualHashes() {
    if (Contains(MIMES_WE_CAN_PHASH, GetMime())) DecodePicture();
    return perceptual_hashes_;
}

void FileInspector::DecodePicture() {
    if (picture_resolution_) return;
    const Mime mime = GetMime();
    const auto reader = OpenPicture(path_, mime, options_.force_fallback);
    const Resolution resolution = reader->GetResolution();
    PictureScanOptions wanted;
    if (options_.thumbnail_bounding_box) {
        wanted.thumbnail = GetThumbnailResolution(resolution, *options_.thumbnail_bounding_box);
    }
    wanted.perceptual_hashes = options_.perceptual_hashes && Contains(MIMES_WE_CAN_PHASH, mime);
    PictureScan scan = ScanPicture(*reader, wanted);
    if (scan.thumbnail) thumbnail_ = GenerateThumbnailBytesFromPixelArray(scan.thumbnail, mime);
    perceptual_hashes_ = std::move(scan.perceptual_hashes);
    picture_resolution_ = resolution;
}

FileInfo FileInspector::Measure() {
    FileInfo info;
    info.size = InputFile(path_).GetSize();
    if (info.size == 0) throw SizeException("File is of zero length!");
    info.mime = GetMime();
    CheckAllowed(info.mime);

    const auto set_resolution = [&](Resolution resolution) {
        info.width = std::abs(int64_t{resolution.width});
        info.height = std::abs(int64_t{resolution.height});
    };
    if (info.mime == APPLICATION_FLASH) {
        const auto properties = GetFlashProperties(path_);
        set_resolution(properties.resolution);
        info.duration = properties.duration;
        info.num_frames = properties.num_frames;
        info.has_audio = true;
    } else if (info.mime == APPLICATION_PSD) {
        set_resolution(GetPSDResolution(path_));
    } else if (Contains(AUDIO, info.mime)) {
        info.duration = GetFFMPEGAudioDuration(path_);
        info.has_audio = true;
    } else if (Contains(VIDEO, info.mime) || info.mime == IMAGE_APNG) {
        const auto properties = GetFFMPEGVideoProperties(path_);
        set_resolution(properties.resolution);
        info.duration = properties.duration;
        info.num_frames = properties.num_frames;
        info.has_audio = info.mime != IMAGE_APNG && properties.has_audio_stream && AudioIsHeard(path_);
        if (info.mime == IMAGE_APNG) {  // its frames last for their own times, so none is repeated
            auto durations = GetAPNGFrameDurations(path_);
            durations.resize(std::min(durations.size(), static_cast<size_t>(properties.num_frames)));
            info.duration = std::accumulate(durations.begin(), durations.end(), int64_t{0});
            info.num_frames = std::ssize(durations);
        }
    } else if (IsStillPicture(info.mime) && info.mime != IMAGE_BMP) {
        DecodePicture();
        set_resolution(*picture_resolution_);
        if (info.mime == IMAGE_GIF) {
            const auto properties = GetImageProperties(path_, info.mime);
            info.duration = properties.duration;
            info.num_frames = properties.num_frames;
        }
    }
    if (info.duration) info.duration = std::abs(*info.duration);  // of sound that begins before time 0
    return info;
}

}  // namespace tarvel
