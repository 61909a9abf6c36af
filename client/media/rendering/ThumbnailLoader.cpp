#include "client/media/rendering/ThumbnailLoader.h"

#include <fmt/format.h>

#include "client/media/maintenance/FilesMaintenanceManager.h"
#include "client/media/rendering/TarvelBitmap.h"
#include "client/media/results/MediaResult.h"
#include "client/media/store/ClientFilesManager.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/files/images/ImageHandling.h"

namespace tarvel::client {

namespace {

void ReportStep(const MediaResult& file, std::string_view step) {
    if (TG::file_report_mode) ShowText(fmt::format("Thumbnail {} {}.", file.GetHash().ToHex(), step));
}

}  // namespace

Resolution ThumbnailLoader::GetBoundingBox() const {
    const auto [width, height] = legacy_options_.Load()->thumbnail_dimensions;
    return {width, height};
}

template <class Work>
bool ThumbnailLoader::Attempt(const MediaResult& file, std::string_view summary_format, const Work& work) {
    return ReportErrors(work, [&] { ReportError(fmt::format(fmt::runtime(summary_format), file.GetHash().ToHex())); });
}

// Call inside a catch block.
void ThumbnailLoader::ReportError(const std::string& summary) {
    if (error_occurred_.exchange(true)) return Print(summary);
    ShowText(fmt::format(
        "A thumbnail error has occurred. The problem thumbnail will appear with the default 'tarvel' symbol. You may "
        "need to take hard drive recovery actions, and if the error is not obviously fixable, you can ask for "
        "additional help. Specific information for this first error follows. Subsequent thumbnail errors in this "
        "session will be silently printed to the log.\n\n{}\n\n{}",
        DescribeError().text, summary));
}

ThumbnailLoader::Result ThumbnailLoader::Load(const MediaResultPtr& file) {
    const PixelArray pixels = Read(file);
    if (!pixels) return {};

    const Resolution actual = pixels.GetResolution();
    const auto [width, height] = file->GetResolution();
    const bool has_resolution = width.value_or(0) > 0 && height.value_or(0) > 0;
    const Resolution source = has_resolution ? Resolution{*width, *height} : actual;
    const Resolution expected = GetThumbnailResolution(source, GetBoundingBox());
    if (actual == expected || actual == Resolution{expected.height, expected.width}) return {pixels};

    if (actual.width >= expected.width && actual.height >= expected.height) return {Shrink(*file, pixels, expected)};

    if (actual == source) {
        ReportStep(*file, "too small due to small source file");
        return {pixels};
    }
    const bool local = file->GetLocationsManager()->IsLocal();
    ReportStep(*file, local ? "too small, scheduling regeneration from source"
                            : "was too small, only scaling up due to no local source");
    return {ResizePixelArray(pixels, expected), local};
}

PixelArray ThumbnailLoader::Read(const MediaResultPtr& file) {
    std::filesystem::path path;
    const bool found =
        ReportErrors([&] { path = files_.GetThumbnailPath(*file); },
                     [&] {
                         if (!file->GetLocationsManager()->IsLocal()) return;
                         ReportError(fmt::format("Unable to get thumbnail for file {}.", file->GetHash().ToHex()));
                     });
    if (!found) return {};

    PixelArray pixels;
    auto load = [&] { pixels = LoadPixelArray(path, file->GetMime(), options_); };
    if (ReportErrors(load, [] {})) return pixels;

    // The file store throws its errors, whereas a maintenance job would show a popup for each file.
    const bool regenerated =
        Attempt(*file, "The thumbnail for file {} was not loadable. An attempt to regenerate it failed.", [&] {
            if (MayRegenerate(file->GetHash())) files_.RegenerateThumbnail(*file);
        });
    if (!regenerated) return {};
    Attempt(*file,
            "The thumbnail for file {} was not loadable. It was regenerated, but that file would not render either. "
            "Your image libraries or hard drive connection are unreliable. Please report what has happened.",
            load);
    return pixels;
}

PixelArray ThumbnailLoader::Shrink(const MediaResult& file, const PixelArray& pixels, Resolution expected) {
    ReportStep(file, "too big");
    PixelArray shrunk = ResizePixelArray(pixels, expected);
    if (!file.GetLocationsManager()->IsLocal()) return shrunk;

    ReportStep(file, "too big, saving back to disk");
    Bytes bytes;
    auto encode = [&] {
        try {
            bytes = GenerateThumbnailBytesFromPixelArray(shrunk, file.GetMime());
        } catch (const CantRenderWithCVException&) {
            bytes = GenerateThumbnailBytesFromStaticImagePath(files_.GetThumbnailPath(file), expected, file.GetMime());
        }
    };
    auto save = [&] {
        files_.AddThumbnailFromBytes(file.GetHash(), bytes, true);
        maintenance_.ClearJobs({file.GetHash()}, REGENERATE_FILE_DATA_JOB_REFIT_THUMBNAIL);
    };
    const bool saved =
        Attempt(file, "The thumbnail for file {} was too large, but an attempt to shrink it failed.", encode) &&
        Attempt(file, "The thumbnail for file {} was too large, but an attempt to save back the shrunk file failed.",
                save);
    return saved ? shrunk : PixelArray();
}

void ThumbnailLoader::Regenerate(const MediaResultPtr& file) {
    if (!MayRegenerate(file->GetHash())) return;
    ReportStep(*file, "now regenerating from source");
    Attempt(*file,
            "The thumbnail for file {} was incorrect, but a later attempt to regenerate it or load the new file back "
            "failed.",
            [&] {
                try {
                    files_.RegenerateThumbnail(*file);
                } catch (const FileMissingException&) {
                    return;  // the file was deleted meanwhile
                }
                maintenance_.ClearJobs({file->GetHash()}, REGENERATE_FILE_DATA_JOB_FORCE_THUMBNAIL);
            });
}

bool ThumbnailLoader::MayRegenerate(const Hash& hash) {
    const Resolution box = GetBoundingBox();
    Lock lock(lock_);
    if (std::exchange(regenerated_for_, box) != box) regenerated_.clear();
    return regenerated_.insert(hash).second;
}

}  // namespace tarvel::client
