#pragma once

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

// The text of JPEG is "image/jpg". Groups of types have texts of their own, below.
inline constexpr TextLookup<Mime, 37> mime_string_lookup{{{
    {APPLICATION_TARVEL_CLIENT_COLLECTION, "collection"},
    {IMAGE_JPEG, "image/jpg"},
    {IMAGE_PNG, "image/png"},
    {IMAGE_GIF, "image/gif"},
    {IMAGE_BMP, "image/bmp"},
    {APPLICATION_FLASH, "application/x-shockwave-flash"},
    {APPLICATION_YAML, "application/x-yaml"},
    {IMAGE_ICON, "image/x-icon"},
    {TEXT_HTML, "text/html"},
    {VIDEO_FLV, "video/x-flv"},
    {APPLICATION_PDF, "application/pdf"},
    {APPLICATION_ZIP, "application/zip"},
    {APPLICATION_TARVEL_ENCRYPTED_ZIP, "application/tarvel-encrypted-zip"},
    {AUDIO_MP3, "audio/mp3"},
    {VIDEO_MP4, "video/mp4"},
    {AUDIO_OGG, "audio/ogg"},
    {AUDIO_FLAC, "audio/flac"},
    {AUDIO_WMA, "audio/x-ms-wma"},
    {VIDEO_WMV, "video/x-ms-wmv"},
    {UNDETERMINED_WM, "audio/x-ms-wma or video/x-ms-wmv"},
    {VIDEO_MKV, "video/x-matroska"},
    {VIDEO_WEBM, "video/webm"},
    {APPLICATION_JSON, "application/json"},
    {IMAGE_APNG, "image/apng"},
    {VIDEO_MPEG, "video/mpeg"},
    {VIDEO_MOV, "video/quicktime"},
    {VIDEO_AVI, "video/x-msvideo"},
    {APPLICATION_TARVEL_UPDATE_DEFINITIONS, "application/tarvel-update-definitions"},
    {APPLICATION_TARVEL_UPDATE_CONTENT, "application/tarvel-update-content"},
    {TEXT_PLAIN, "text/plain"},
    {APPLICATION_RAR, "application/vnd.rar"},
    {APPLICATION_7Z, "application/x-7z-compressed"},
    {IMAGE_WEBP, "image/webp"},
    {IMAGE_TIFF, "image/tiff"},
    {APPLICATION_PSD, "application/x-photoshop"},
    {APPLICATION_OCTET_STREAM, "application/octet-stream"},
    {APPLICATION_UNKNOWN, "unknown mime"},
}}};

// File extensions with their dot; update files have none.
inline constexpr TextLookup<Mime, 36> mime_ext_lookup{{{
    {APPLICATION_TARVEL_CLIENT_COLLECTION, ".collection"},
    {IMAGE_JPEG, ".jpg"},
    {IMAGE_PNG, ".png"},
    {IMAGE_GIF, ".gif"},
    {IMAGE_BMP, ".bmp"},
    {APPLICATION_FLASH, ".swf"},
    {APPLICATION_YAML, ".yaml"},
    {IMAGE_ICON, ".ico"},
    {TEXT_HTML, ".html"},
    {VIDEO_FLV, ".flv"},
    {APPLICATION_PDF, ".pdf"},
    {APPLICATION_ZIP, ".zip"},
    {APPLICATION_TARVEL_ENCRYPTED_ZIP, ".zip.encrypted"},
    {AUDIO_MP3, ".mp3"},
    {VIDEO_MP4, ".mp4"},
    {AUDIO_OGG, ".ogg"},
    {AUDIO_FLAC, ".flac"},
    {AUDIO_WMA, ".wma"},
    {VIDEO_WMV, ".wmv"},
    {VIDEO_MKV, ".mkv"},
    {VIDEO_WEBM, ".webm"},
    {APPLICATION_JSON, ".json"},
    {IMAGE_APNG, ".png"},
    {VIDEO_MPEG, ".mpeg"},
    {VIDEO_MOV, ".mov"},
    {VIDEO_AVI, ".avi"},
    {APPLICATION_TARVEL_UPDATE_DEFINITIONS, ""},
    {APPLICATION_TARVEL_UPDATE_CONTENT, ""},
    {TEXT_PLAIN, ".txt"},
    {APPLICATION_RAR, ".rar"},
    {APPLICATION_7Z, ".7z"},
    {IMAGE_WEBP, ".webp"},
    {IMAGE_TIFF, ".tiff"},
    {APPLICATION_PSD, ".psd"},
    {APPLICATION_OCTET_STREAM, ".bin"},
    {APPLICATION_UNKNOWN, ""},
}}};

inline constexpr std::array IMAGES = {IMAGE_JPEG, IMAGE_PNG,  IMAGE_APNG, IMAGE_GIF,
                                      IMAGE_BMP,  IMAGE_WEBP, IMAGE_TIFF, IMAGE_ICON};
inline constexpr std::array AUDIO = {AUDIO_MP3, AUDIO_OGG, AUDIO_FLAC, AUDIO_WMA};
inline constexpr std::array VIDEO = {VIDEO_AVI, VIDEO_FLV, VIDEO_MOV,  VIDEO_MP4,
                                     VIDEO_WMV, VIDEO_MKV, VIDEO_WEBM, VIDEO_MPEG};
inline constexpr std::array APPLICATIONS = {APPLICATION_FLASH, APPLICATION_PSD, APPLICATION_PDF,
                                            APPLICATION_ZIP,   APPLICATION_RAR, APPLICATION_7Z};
// The viewer shows these types with an animation bar.
inline constexpr std::array NATIVE_VIDEO = {IMAGE_APNG, VIDEO_AVI, VIDEO_FLV,  VIDEO_MOV, VIDEO_MP4,
                                            VIDEO_WMV,  VIDEO_MKV, VIDEO_WEBM, VIDEO_MPEG};
inline constexpr std::array ARCHIVES = {APPLICATION_ZIP, APPLICATION_TARVEL_ENCRYPTED_ZIP, APPLICATION_RAR,
                                        APPLICATION_7Z};
// These types may be imported.
inline constexpr std::array ALLOWED_MIMES = {IMAGE_JPEG,
                                             IMAGE_PNG,
                                             IMAGE_APNG,
                                             IMAGE_GIF,
                                             IMAGE_BMP,
                                             IMAGE_WEBP,
                                             IMAGE_TIFF,
                                             IMAGE_ICON,
                                             APPLICATION_FLASH,
                                             VIDEO_AVI,
                                             VIDEO_FLV,
                                             VIDEO_MOV,
                                             VIDEO_MP4,
                                             VIDEO_MKV,
                                             VIDEO_WEBM,
                                             VIDEO_MPEG,
                                             APPLICATION_PSD,
                                             APPLICATION_PDF,
                                             APPLICATION_ZIP,
                                             APPLICATION_RAR,
                                             APPLICATION_7Z,
                                             AUDIO_MP3,
                                             AUDIO_OGG,
                                             AUDIO_FLAC,
                                             AUDIO_WMA,
                                             VIDEO_WMV,
                                             APPLICATION_TARVEL_UPDATE_CONTENT,
                                             APPLICATION_TARVEL_UPDATE_DEFINITIONS};
// The viewable types: searches and counts of viewable files are limited to them.
inline constexpr std::array SEARCHABLE_MIMES = {
    IMAGE_JPEG,        IMAGE_PNG,       IMAGE_APNG,      IMAGE_GIF,       IMAGE_WEBP,      IMAGE_TIFF,     IMAGE_ICON,
    APPLICATION_FLASH, VIDEO_AVI,       VIDEO_FLV,       VIDEO_MOV,       VIDEO_MP4,       VIDEO_MKV,      VIDEO_WEBM,
    VIDEO_MPEG,        APPLICATION_PSD, APPLICATION_PDF, APPLICATION_ZIP, APPLICATION_RAR, APPLICATION_7Z, AUDIO_MP3,
    AUDIO_OGG,         AUDIO_FLAC,      AUDIO_WMA,       VIDEO_WMV};
// Imports check these types for excessive pixel counts.
inline constexpr std::array DECOMPRESSION_BOMB_IMAGES = {IMAGE_JPEG, IMAGE_PNG};
inline constexpr std::array MIMES_WITH_THUMBNAILS = {
    APPLICATION_FLASH, IMAGE_JPEG, IMAGE_PNG, IMAGE_APNG, IMAGE_GIF, IMAGE_BMP, IMAGE_WEBP, IMAGE_TIFF, IMAGE_ICON,
    VIDEO_AVI,         VIDEO_FLV,  VIDEO_MOV, VIDEO_MP4,  VIDEO_WMV, VIDEO_MKV, VIDEO_WEBM, VIDEO_MPEG};
// These types get perceptual hashes.
inline constexpr std::array MIMES_WE_CAN_PHASH = {IMAGE_JPEG, IMAGE_PNG, IMAGE_WEBP, IMAGE_TIFF, IMAGE_ICON};
inline constexpr std::array MIMES_THAT_DEFINITELY_HAVE_AUDIO = {APPLICATION_FLASH, AUDIO_MP3, AUDIO_OGG, AUDIO_FLAC,
                                                                AUDIO_WMA};
inline constexpr std::array MIMES_THAT_MAY_HAVE_AUDIO = {
    APPLICATION_FLASH, AUDIO_MP3, AUDIO_OGG, AUDIO_FLAC, AUDIO_WMA,  VIDEO_AVI, VIDEO_FLV,
    VIDEO_MOV,         VIDEO_MP4, VIDEO_WMV, VIDEO_MKV,  VIDEO_WEBM, VIDEO_MPEG};
inline constexpr std::array TARVEL_UPDATE_FILES = {APPLICATION_TARVEL_UPDATE_DEFINITIONS,
                                                   APPLICATION_TARVEL_UPDATE_CONTENT};

// The type or group that a mime text names: "image/jpeg" one type, "image", "video" and "application" whole groups.
// Empty for an unknown text.
std::span<const Mime> mime_enum_lookup(std::string_view text);

// "image" for the whole of IMAGES, likewise "audio", "video" and "application"; else the type's own text.
const char* GetMimeGroupText(std::span<const Mime> group);

}  // namespace tarvel
