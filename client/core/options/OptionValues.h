#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

#include "client/core/display/Colour.h"
#include "client/core/import_options/CheckerOptions.h"
#include "client/core/import_options/FileImportOptions.h"
#include "client/core/options/DuplicateActionOptions.h"
#include "client/core/options/MediaCollect.h"
#include "client/core/options/MediaSort.h"
#include "client/core/options/OptionNames.h"
#include "client/core/tags/TagSummaryGenerator.h"
#include "foundation/base/model/Mimes.h"
#include "foundation/base/serialisation/SerialisableDictionary.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel::client {

// How a viewer scales files of a type.
struct MediaZoomOptions {
    MediaViewerScale media_scale_up;
    MediaViewerScale media_scale_down;
    MediaViewerScale preview_scale_up;
    MediaViewerScale preview_scale_down;
    bool exact_zooms_only;
    ZoomQuality scale_up_quality;
    ZoomQuality scale_down_quality;

    bool operator==(const MediaZoomOptions&) const = default;
    JsonValue ToJson() const;
    static MediaZoomOptions FromJson(const JsonValue& value);
};

// What the media viewer and the preview do with files of a type.
struct MediaViewOptions {
    MediaViewerAction media_action;
    MediaViewerAction preview_action;
    MediaZoomOptions zoom;

    bool operator==(const MediaViewOptions&) const = default;
    JsonValue ToJson() const { return ToJsonList(media_action, preview_action, zoom); }
    static MediaViewOptions FromJson(const JsonValue& value);
    static std::optional<MediaViewOptions> GetDefault(Mime mime);  // for every type that can be imported
};

struct SuggestedTags {
    std::map<std::string, std::vector<std::string>> favourites;  // by service key, as hexadecimal text
    JsonValue ToJson() const { return JsonMap{{"favourites", tarvel::ToJson(favourites)}}; }
    static SuggestedTags FromJson(const JsonValue& value);
};

// One table's options with their values.
template <class Name, class T>
class OptionFamily {
public:
    OptionFamily();  // the table's defaults

    const T& operator[](Name name) const { return values_[name.GetIndex()]; }
    T& operator[](Name name) { return values_[name.GetIndex()]; }

    // Plain values are stored as a map, objects as a dictionary. Merge takes over what is stored and keeps the rest:
    // newer options their defaults, and values of the wrong kind, too. Names that only another version of the program
    // knows stay in store.
    SerialisableItem ToItem() const;
    void Merge(const SerialisableItem& stored);

private:
    std::array<T, Name::COUNT> values_;
    SerialisableDictionary unknown_;
};

// All of the client's options at one moment. ClientOptions hands out their parts and replaces them whole.
struct OptionValues {
    template <class T>
    using Ptr = std::shared_ptr<const T>;
    using Colours = std::map<ColourSlot, Colour>;

    OptionValues();  // the defaults

    // The stored form. Merge treats each family as OptionFamily does.
    SerialisableDictionary ToDictionary() const;
    void Merge(const SerialisableDictionary& stored);

    OptionFamily<BooleanOption, bool> booleans;
    OptionFamily<IntegerOption, int64_t> integers;
    OptionFamily<NoneableIntegerOption, std::optional<int64_t>> noneable_integers;
    OptionFamily<StringOption, std::string> strings;
    OptionFamily<NoneableStringOption, std::optional<std::string>> noneable_strings;
    OptionFamily<StringListOption, std::vector<std::string>> string_lists;
    OptionFamily<KeyOption, Bytes> keys;
    OptionFamily<KeyListOption, std::vector<Bytes>> key_lists;
    OptionFamily<FrameName, FrameLocation> frame_locations;
    OptionFamily<CheckerOptionsName, Ptr<CheckerOptions>> checker_options;
    OptionFamily<FileImportOptionsName, Ptr<FileImportOptions>> file_import_options;
    OptionFamily<TagSummaryGeneratorName, Ptr<TagSummaryGenerator>> tag_summary_generators;

    std::map<std::string, Colours> colours;  // by colour set
    std::map<Mime, std::optional<std::string>> media_launch;
    std::map<Mime, MediaViewOptions> media_view;
    std::vector<double> media_zooms;
    std::map<DuplicateType, Ptr<DuplicateActionOptions>> duplicate_action_options;
    SuggestedTags suggested_tags;

    Ptr<SerialisableList> simple_downloader_formulae;
    Ptr<MediaSort> default_sort;
    Ptr<MediaSort> fallback_sort;
    Ptr<MediaCollect> default_collect;

    SerialisableDictionary unknown;  // families that only another version of the program knows
};

}  // namespace tarvel::client
