#pragma once

#include <filesystem>
#include <optional>
#include <set>

#include "foundation/files/FileHandling.h"

namespace tarvel {

// Everything that an import, an upload or file maintenance asks of one file, with each piece of work done once: a
// picture is decoded a single time for its size, its thumbnail and its perceptual hash, and is never held whole in
// memory where its format allows that. Say in the options what will be asked; ask in any order; nothing is read before
// it is asked for. A question throws what its namesake in FileHandling.h throws, each time it is asked.
//
// For one thread at a time. The file must not change meanwhile: call ConvertToPngIfBmp first.
class FileInspector {
public:
    struct Options {
        std::optional<Mime> mime = {};  // when already known
        bool may_be_update = false;
        std::optional<Resolution> thumbnail_bounding_box = {};  // none: no thumbnail will be asked for
        double thumbnail_percentage_in = 35;                    // which frame of a video
        bool perceptual_hashes = false;
        bool force_fallback = false;  // as for GeneratePixelArray
    };

    FileInspector(std::filesystem::path path, Options options);

    const FileHashes& GetHashes();
    Mime GetMime();
    bool IsDecompressionBomb();  // by the file's header: ask before the questions below
    const FileInfo& GetFileInfo();
    const Bytes& GetThumbnailBytes();              // empty for types without thumbnails
    const std::set<Bytes>& GetPerceptualHashes();  // empty for types without them, and for blank pictures

private:
    void DecodePicture();
    FileInfo Measure();

    std::filesystem::path path_;
    Options options_;
    std::optional<FileHashes> hashes_;
    std::optional<FileInfo> info_;
    std::optional<Resolution> picture_resolution_;  // once a still picture was decoded
    std::optional<Bytes> thumbnail_;
    std::set<Bytes> perceptual_hashes_;
};

}  // namespace tarvel
