#include "foundation/base/model/Mimes.h"

#include <algorithm>

namespace tarvel {

namespace {

struct MimeText {
    std::string_view text;
    Mime mime;
};

constexpr MimeText TEXTS[] = {
    {"collection", APPLICATION_TARVEL_CLIENT_COLLECTION},
    {"image/jpg", IMAGE_JPEG},
    {"image/jpe", IMAGE_JPEG},
    {"image/jpeg", IMAGE_JPEG},
    {"image/png", IMAGE_PNG},
    {"image/x-png", IMAGE_PNG},
    {"image/gif", IMAGE_GIF},
    {"image/bmp", IMAGE_BMP},
    {"application/x-shockwave-flash", APPLICATION_FLASH},
    {"application/x-yaml", APPLICATION_YAML},
    {"image/x-icon", IMAGE_ICON},
    {"image/vnd.microsoft.icon", IMAGE_ICON},
    {"text/html", TEXT_HTML},
    {"video/x-flv", VIDEO_FLV},
    {"application/pdf", APPLICATION_PDF},
    {"PDF document", APPLICATION_PDF},
    {"application/zip", APPLICATION_ZIP},
    {"application/tarvel-encrypted-zip", APPLICATION_TARVEL_ENCRYPTED_ZIP},
    {"audio/mp3", AUDIO_MP3},
    {"video/mp4", VIDEO_MP4},
    {"audio/ogg", AUDIO_OGG},
    {"audio/flac", AUDIO_FLAC},
    {"audio/x-ms-wma", AUDIO_WMA},
    {"video/x-ms-wmv", VIDEO_WMV},
    {"audio/x-ms-wma or video/x-ms-wmv", UNDETERMINED_WM},
    {"video/x-matroska", VIDEO_MKV},
    {"video/webm", VIDEO_WEBM},
    {"application/json", APPLICATION_JSON},
    {"image/apng", IMAGE_APNG},
    {"video/mpeg", VIDEO_MPEG},
    {"video/quicktime", VIDEO_MOV},
    {"video/x-msvideo", VIDEO_AVI},
    {"application/tarvel-update-definitions", APPLICATION_TARVEL_UPDATE_DEFINITIONS},
    {"application/tarvel-update-content", APPLICATION_TARVEL_UPDATE_CONTENT},
    {"text/plain", TEXT_PLAIN},
    {"application/vnd.rar", APPLICATION_RAR},
    {"application/x-7z-compressed", APPLICATION_7Z},
    {"image/webp", IMAGE_WEBP},
    {"image/tiff", IMAGE_TIFF},
    {"application/x-photoshop", APPLICATION_PSD},
    {"image/vnd.adobe.photoshop", APPLICATION_PSD},
    {"application/octet-stream", APPLICATION_OCTET_STREAM},
    {"unknown mime", APPLICATION_UNKNOWN},
};

}  // namespace

std::span<const Mime> mime_enum_lookup(std::string_view text) {
    if (text == "image") return IMAGES;
    if (text == "video") return VIDEO;
    if (text == "application") return APPLICATIONS;
    for (const MimeText& entry : TEXTS) {
        if (entry.text == text) return {&entry.mime, 1};
    }
    return {};
}

const char* GetMimeGroupText(std::span<const Mime> group) {
    if (std::ranges::equal(group, IMAGES)) return "image";
    if (std::ranges::equal(group, AUDIO)) return "audio";
    if (std::ranges::equal(group, VIDEO)) return "video";
    if (std::ranges::equal(group, APPLICATIONS)) return "application";
    return group.size() == 1 ? mime_string_lookup[group.front()] : "unknown";
}

}  // namespace tarvel
