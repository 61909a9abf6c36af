#include "client/core/options/MediaSort.h"

#include <fmt/format.h>

#include "client/core/options/LegacyOptions.h"
#include "client/core/services/KnownServices.h"

namespace tarvel::client {

namespace {

struct SystemSort {
    FileSortType type;
    const char* name;
    MediaSort::AscStrings directions;
};

constexpr SystemSort system_sorts[] = {
    {SORT_FILES_BY_DURATION, "dimensions: duration", {"shortest first", "longest first", SORT_DESC}},
    {SORT_FILES_BY_HEIGHT, "dimensions: height", {"shortest first", "tallest first", SORT_ASC}},
    {SORT_FILES_BY_NUM_PIXELS, "dimensions: number of pixels", {"ascending", "descending", SORT_DESC}},
    {SORT_FILES_BY_RATIO, "dimensions: resolution ratio", {"tallest first", "widest first", SORT_ASC}},
    {SORT_FILES_BY_WIDTH, "dimensions: width", {"slimmest first", "widest first", SORT_ASC}},
    {SORT_FILES_BY_APPROX_BITRATE, "file: approximate bitrate", {"smallest first", "largest first", SORT_DESC}},
    {SORT_FILES_BY_FILESIZE, "file: filesize", {"smallest first", "largest first", SORT_DESC}},
    {SORT_FILES_BY_MIME, "file: filetype", {"mime", "mime", SORT_ASC}},
    {SORT_FILES_BY_HAS_AUDIO, "file: has audio", {"audio first", "silent first", SORT_ASC}},
    {SORT_FILES_BY_IMPORT_TIME, "file: time imported", {"oldest first", "newest first", SORT_DESC}},
    {SORT_FILES_BY_FILE_MODIFIED_TIMESTAMP, "file: modified time", {"oldest first", "newest first", SORT_DESC}},
    {SORT_FILES_BY_RANDOM, "random", {"random", "random", SORT_ASC}},
    {SORT_FILES_BY_NUM_TAGS, "tags: number of tags", {"ascending", "descending", SORT_ASC}},
    {SORT_FILES_BY_MEDIA_VIEWS, "views: media views", {"ascending", "descending", SORT_DESC}},
    {SORT_FILES_BY_MEDIA_VIEWTIME, "views: media viewtime", {"ascending", "descending", SORT_DESC}},
};

constexpr SystemSort UNKNOWN_SORT = {SORT_FILES_BY_FILESIZE, "unknown", {"ascending", "descending", SORT_ASC}};

const SystemSort& FindSystemSort(FileSortType type) {
    for (const SystemSort& sort : system_sorts) {
        if (sort.type == type) return sort;
    }
    return UNKNOWN_SORT;
}

}  // namespace

bool MediaSort::CanAsc() const {
    if (const auto* type = std::get_if<FileSortType>(&type_)) {
        return *type != SORT_FILES_BY_MIME && *type != SORT_FILES_BY_RANDOM;
    }
    return std::holds_alternative<ServiceKey>(type_);
}

std::string MediaSort::GetSortTypeString(const KnownServices& services) const {
    if (const auto* type = std::get_if<FileSortType>(&type_)) {
        return std::string("sort by ") + FindSystemSort(*type).name;
    }
    if (const auto* service_key = std::get_if<ServiceKey>(&type_)) {
        auto service = services.FindKnownService(*service_key);
        return "sort by rating: " + (service ? service->name : "unknown service");
    }
    std::string text = "sort by tags: ";
    const char* separator = "";
    for (const std::string& tag_namespace : std::get<Namespaces>(type_)) {
        text += separator + tag_namespace;
        separator = "-";
    }
    return text;
}

MediaSort::AscStrings MediaSort::GetSortAscStrings() const {
    const auto* type = std::get_if<FileSortType>(&type_);
    return type ? FindSystemSort(*type).directions : AscStrings{"ascending", "descending", SORT_DESC};
}

JsonValue MediaSort::GetSerialisableInfo() const {
    constexpr const char* metatypes[] = {"system", "namespaces", "rating"};
    JsonValue data = std::visit([](const auto& value) { return ToJson(value); }, type_);
    return ToJsonList(metatypes[type_.index()], data, order_);
}

void MediaSort::DoInitialiseFromSerialisableInfo(const JsonValue& info) {
    std::string metatype;
    JsonValue data;
    ReadJsonList(info, metatype, data, order_);
    if (metatype == "system") {
        type_ = FromJson<FileSortType>(data);
    } else if (metatype == "namespaces") {
        type_ = FromJson<Namespaces>(data);
    } else if (metatype == "rating") {
        type_ = FromJson<ServiceKey>(data);
    } else {
        throw SerialisationException(fmt::format("Files cannot be sorted by \"{}\"!", metatype));
    }
}

std::vector<MediaSort::Type> GetSortTypeChoices(const LegacyOptions& options, const KnownServices& services) {
    std::vector<MediaSort::Type> choices(SORT_CHOICES.begin(), SORT_CHOICES.end());
    for (const auto& [kind, namespaces] : options.sort_by) choices.emplace_back(namespaces);
    for (const KnownService& service : services.GetKnownServices({LOCAL_RATING_LIKE, LOCAL_RATING_NUMERICAL})) {
        choices.emplace_back(service.key);
    }
    return choices;
}

}  // namespace tarvel::client
