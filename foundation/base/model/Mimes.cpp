#include "foundation/base/model/Mimes.h"

#include <algorithm>

namespace tarvel {

namespace {

struct MimeText {
    std::string_view text;
    Mime mime;
};

// Read, but never written.
constexpr MimeText OTHER_TEXTS[] = {
    {"image/jpe", IMAGE_JPEG},
    {"image/jpeg", IMAGE_JPEG},
    {"image/x-png", IMAGE_PNG},
    {"image/vnd.microsoft.icon", IMAGE_ICON},
    {"image/vnd.adobe.photoshop", APPLICATION_PSD},
    {"PDF document", APPLICATION_PDF},
};

}  // namespace

std::span<const Mime> mime_enum_lookup(std::string_view text) {
    if (text == "image") return IMAGES;
    if (text == "video") return VIDEO;
    if (text == "application") return APPLICATIONS;
    for (const FileType& type : FILE_TYPES) {
        if (type.text == text) return {&type.mime, 1};
    }
    for (const MimeText& entry : OTHER_TEXTS) {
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
