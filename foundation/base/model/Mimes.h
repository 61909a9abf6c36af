#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "foundation/base/TextLookup.h"

namespace tarvel {

// File types. The numbers are stored and never change their meaning. UNDETERMINED types are intermediate results of
// detection and never leave it.
enum Mime : int {
    APPLICATION_TARVEL_CLIENT_COLLECTION = 0,
    IMAGE_JPEG = 1,
    IMAGE_PNG = 2,
    IMAGE_GIF = 3,
    IMAGE_BMP = 4,
    APPLICATION_FLASH = 5,
    APPLICATION_YAML = 6,
    IMAGE_ICON = 7,
    TEXT_HTML = 8,
    VIDEO_FLV = 9,
    APPLICATION_PDF = 10,
    APPLICATION_ZIP = 11,
    APPLICATION_TARVEL_ENCRYPTED_ZIP = 12,
    AUDIO_MP3 = 13,
    VIDEO_MP4 = 14,
    AUDIO_OGG = 15,
    AUDIO_FLAC = 16,
    AUDIO_WMA = 17,
    VIDEO_WMV = 18,
    UNDETERMINED_WM = 19,
    VIDEO_MKV = 20,
    VIDEO_WEBM = 21,
    APPLICATION_JSON = 22,
    IMAGE_APNG = 23,
    UNDETERMINED_PNG = 24,
    VIDEO_MPEG = 25,
    VIDEO_MOV = 26,
    VIDEO_AVI = 27,
    APPLICATION_TARVEL_UPDATE_DEFINITIONS = 28,
    APPLICATION_TARVEL_UPDATE_CONTENT = 29,
    TEXT_PLAIN = 30,
    APPLICATION_RAR = 31,
    APPLICATION_7Z = 32,
    IMAGE_WEBP = 33,
    IMAGE_TIFF = 34,
    APPLICATION_PSD = 35,
    APPLICATION_OCTET_STREAM = 100,
    APPLICATION_UNKNOWN = 101,
};

// What the lists below are made from.
enum FileTypeTrait : unsigned {
    IS_IMAGE = 1 << 0,
    IS_AUDIO = 1 << 1,
    IS_VIDEO = 1 << 2,
    IS_APPLICATION = 1 << 3,
    IS_UPDATE = 1 << 4,  // of a repository
    IS_ARCHIVE = 1 << 5,
    IS_FLASH = 1 << 6,
    IS_APNG = 1 << 7,
    IS_CONVERTED = 1 << 8,  // to PNG when it is imported
    HAS_PHASH = 1 << 9,
    MAY_BE_BOMB = 1 << 10,
};

struct FileType {
    Mime mime;
    const char* text;
    const char* extension;  // with its dot; null for a type that no file keeps
    unsigned traits = 0;
};

// All that is known of each type. The lists below keep this order: stored files are looked for in the order of
// ALLOWED_MIMES.
inline constexpr FileType FILE_TYPES[] = {
    {IMAGE_JPEG, "image/jpg", ".jpg", IS_IMAGE | HAS_PHASH | MAY_BE_BOMB},
    {IMAGE_PNG, "image/png", ".png", IS_IMAGE | HAS_PHASH | MAY_BE_BOMB},
    {IMAGE_APNG, "image/apng", ".png", IS_IMAGE | IS_APNG},
    {IMAGE_GIF, "image/gif", ".gif", IS_IMAGE},
    {IMAGE_BMP, "image/bmp", ".bmp", IS_IMAGE | IS_CONVERTED},
    {IMAGE_WEBP, "image/webp", ".webp", IS_IMAGE | HAS_PHASH},
    {IMAGE_TIFF, "image/tiff", ".tiff", IS_IMAGE | HAS_PHASH},
    {IMAGE_ICON, "image/x-icon", ".ico", IS_IMAGE | HAS_PHASH},
    {APPLICATION_FLASH, "application/x-shockwave-flash", ".swf", IS_APPLICATION | IS_FLASH},
    {VIDEO_AVI, "video/x-msvideo", ".avi", IS_VIDEO},
    {VIDEO_FLV, "video/x-flv", ".flv", IS_VIDEO},
    {VIDEO_MOV, "video/quicktime", ".mov", IS_VIDEO},
    {VIDEO_MP4, "video/mp4", ".mp4", IS_VIDEO},
    {VIDEO_MKV, "video/x-matroska", ".mkv", IS_VIDEO},
    {VIDEO_WEBM, "video/webm", ".webm", IS_VIDEO},
    {VIDEO_MPEG, "video/mpeg", ".mpeg", IS_VIDEO},
    {APPLICATION_PSD, "application/x-photoshop", ".psd", IS_APPLICATION},
    {APPLICATION_PDF, "application/pdf", ".pdf", IS_APPLICATION},
    {APPLICATION_ZIP, "application/zip", ".zip", IS_APPLICATION | IS_ARCHIVE},
    {APPLICATION_RAR, "application/vnd.rar", ".rar", IS_APPLICATION | IS_ARCHIVE},
    {APPLICATION_7Z, "application/x-7z-compressed", ".7z", IS_APPLICATION | IS_ARCHIVE},
    {AUDIO_MP3, "audio/mp3", ".mp3", IS_AUDIO},
    {AUDIO_OGG, "audio/ogg", ".ogg", IS_AUDIO},
    {AUDIO_FLAC, "audio/flac", ".flac", IS_AUDIO},
    {AUDIO_WMA, "audio/x-ms-wma", ".wma", IS_AUDIO},
    {VIDEO_WMV, "video/x-ms-wmv", ".wmv", IS_VIDEO},
    {APPLICATION_TARVEL_UPDATE_CONTENT, "application/tarvel-update-content", "", IS_UPDATE},
    {APPLICATION_TARVEL_UPDATE_DEFINITIONS, "application/tarvel-update-definitions", "", IS_UPDATE},
    // These are recognised, but not imported.
    {APPLICATION_TARVEL_CLIENT_COLLECTION, "collection", ".collection"},
    {APPLICATION_YAML, "application/x-yaml", ".yaml"},
    {TEXT_HTML, "text/html", ".html"},
    {APPLICATION_TARVEL_ENCRYPTED_ZIP, "application/tarvel-encrypted-zip", ".zip.encrypted", IS_ARCHIVE},
    {APPLICATION_JSON, "application/json", ".json"},
    {TEXT_PLAIN, "text/plain", ".txt"},
    {APPLICATION_OCTET_STREAM, "application/octet-stream", ".bin"},
    {APPLICATION_UNKNOWN, "unknown mime", ""},
    {UNDETERMINED_WM, "audio/x-ms-wma or video/x-ms-wmv", nullptr},
};

// The types that have any of the first traits and none of the second.
template <unsigned traits, unsigned excluded = 0>
consteval auto SelectMimes() {
    constexpr auto is_selected = [](const FileType& type) {
        return (type.traits & traits) != 0 && (type.traits & excluded) == 0;
    };
    std::array<Mime, std::ranges::count_if(FILE_TYPES, is_selected)> mimes{};
    auto next = mimes.begin();
    for (const FileType& type : FILE_TYPES) {
        if (is_selected(type)) *next++ = type.mime;
    }
    return mimes;
}

template <const char* FileType::* text>
consteval auto MakeMimeLookup() {
    constexpr auto has_text = [](const FileType& type) { return type.*text != nullptr; };
    TextLookup<Mime, std::ranges::count_if(FILE_TYPES, has_text)> lookup{};
    auto next = lookup.entries.begin();
    for (const FileType& type : FILE_TYPES) {
        if (has_text(type)) *next++ = {type.mime, type.*text};
    }
    return lookup;
}

// The text of JPEG is "image/jpg". Groups of types have texts of their own, below.
inline constexpr auto mime_string_lookup = MakeMimeLookup<&FileType::text>();
// File extensions with their dot; update files have none.
inline constexpr auto mime_ext_lookup = MakeMimeLookup<&FileType::extension>();

inline constexpr auto IMAGES = SelectMimes<IS_IMAGE>();
inline constexpr auto AUDIO = SelectMimes<IS_AUDIO>();
inline constexpr auto VIDEO = SelectMimes<IS_VIDEO>();
inline constexpr auto APPLICATIONS = SelectMimes<IS_APPLICATION>();
inline constexpr auto ARCHIVES = SelectMimes<IS_ARCHIVE>();
inline constexpr auto TARVEL_UPDATE_FILES = SelectMimes<IS_UPDATE>();
// These types may be imported.
inline constexpr auto ALLOWED_MIMES = SelectMimes<IS_IMAGE | IS_AUDIO | IS_VIDEO | IS_APPLICATION | IS_UPDATE>();
// The viewable types: searches and counts of viewable files are limited to them.
inline constexpr auto SEARCHABLE_MIMES = SelectMimes<IS_IMAGE | IS_AUDIO | IS_VIDEO | IS_APPLICATION, IS_CONVERTED>();
// The viewer shows these types with an animation bar.
inline constexpr auto NATIVE_VIDEO = SelectMimes<IS_VIDEO | IS_APNG>();
inline constexpr auto MIMES_WITH_THUMBNAILS = SelectMimes<IS_IMAGE | IS_VIDEO | IS_FLASH>();
// These types get perceptual hashes.
inline constexpr auto MIMES_WE_CAN_PHASH = SelectMimes<HAS_PHASH>();
// Imports check these types for excessive pixel counts.
inline constexpr auto DECOMPRESSION_BOMB_IMAGES = SelectMimes<MAY_BE_BOMB>();
inline constexpr auto MIMES_THAT_DEFINITELY_HAVE_AUDIO = SelectMimes<IS_AUDIO | IS_FLASH>();
inline constexpr auto MIMES_THAT_MAY_HAVE_AUDIO = SelectMimes<IS_AUDIO | IS_VIDEO | IS_FLASH>();

// The type or group that a mime text names: "image/jpeg" one type, "image", "video" and "application" whole groups.
// Empty for an unknown text.
std::span<const Mime> mime_enum_lookup(std::string_view text);

// "image" for the whole of IMAGES, likewise "audio", "video" and "application"; else the type's own text.
const char* GetMimeGroupText(std::span<const Mime> group);

}  // namespace tarvel
