#include "client/core/options/OptionValues.h"

#include <cmath>
#include <tuple>
#include <utility>

#include "foundation/base/model/Keys.h"

namespace tarvel::client {

namespace {

template <class T>
using Ptr = OptionValues::Ptr<T>;

template <class T>
constexpr bool is_object = false;
template <class T>
constexpr bool is_object<Ptr<T>> = true;

template <class T>
SerialisableItem ToItem(const T& value) {
    return SerialisableItem::From(value);
}
template <class T>
SerialisableItem ToItem(const Ptr<T>& object) {
    return SerialisableItem(SerialisablePtr(std::const_pointer_cast<T>(object)));  // only read from now on
}
SerialisableItem ToItem(const Colour& colour) {
    return SerialisableItem(colour.ToRGBJson());
}
template <class K, class V>
SerialisableItem ToItem(const std::map<K, V>& values) {
    auto dictionary = std::make_shared<SerialisableDictionary>();
    for (const auto& [key, value] : values) dictionary->Set(key, ToItem(value));
    return SerialisableItem(std::move(dictionary));
}
template <class Name, class T>
SerialisableItem ToItem(const OptionFamily<Name, T>& family) {
    return family.ToItem();
}

// What does not fit is as good as missing, so that the rest of the options still counts.
template <class Read>
bool IfFits(const Read& read) {
    try {
        read();
        return true;
    } catch (const SerialisationException&) {
        return false;
    }
}

// Each returns whether anything of the kind was stored.
template <class T>
bool MergeItem(T& value, const SerialisableItem& stored) {
    return IfFits([&] { value = stored.As<T>(); });
}
template <class K, class V>
bool MergeItem(std::map<K, V>& values, const SerialisableItem& stored) {
    return IfFits([&] {
        for (const auto& [key, value] : *stored.As<SerialisableDictionary>()) {
            IfFits([&, &key = key, &value = value] {
                auto [entry, is_new] = values.try_emplace(key.template As<K>());
                if (!MergeItem(entry->second, value) && is_new) values.erase(entry);
            });
        }
    });
}
template <class Name, class T>
bool MergeItem(OptionFamily<Name, T>& family, const SerialisableItem& stored) {
    return IfFits([&] { family.Merge(stored); });
}

// Every family under the name that it is stored by.
template <class Values, class Act>
void ForEachFamily(Values& values, const Act& act) {
    act("booleans", values.booleans);
    act("integers", values.integers);
    act("noneable_integers", values.noneable_integers);
    act("strings", values.strings);
    act("noneable_strings", values.noneable_strings);
    act("string_list", values.string_lists);
    act("keys", values.keys);
    act("key_list", values.key_lists);
    act("colours", values.colours);
    act("frame_locations", values.frame_locations);
    act("media_launch", values.media_launch);
    act("media_view", values.media_view);
    act("media_zooms", values.media_zooms);
    act("duplicate_action_options", values.duplicate_action_options);
    act("default_file_import_options", values.file_import_options);
    act("tag_summary_generators", values.tag_summary_generators);
    act("misc", values.checker_options);
    act("suggested_tags", values.suggested_tags);
    act("simple_downloader_formulae", values.simple_downloader_formulae);
    act("default_sort", values.default_sort);
    act("fallback_sort", values.fallback_sort);
    act("default_collect", values.default_collect);
}

}  // namespace

// ---- records

JsonValue FrameLocation::ToJson() const {
    // Whole numbers stay what they were when only whole ones were stored.
    auto write = [](double part) {
        const bool is_whole = std::abs(part) < 1e9 && std::trunc(part) == part;
        return is_whole ? JsonValue(static_cast<int64_t>(part)) : JsonValue(part);
    };
    return ToJsonList(remember_size, remember_position, last_size, last_position,
                      std::pair(write(default_gravity.first), write(default_gravity.second)),
                      default_position == FramePosition::CENTER ? "center" : "topleft", maximised, fullscreen);
}

FrameLocation FrameLocation::FromJson(const JsonValue& value) {
    FrameLocation result;
    std::string position;
    ReadJsonList(value, result.remember_size, result.remember_position, result.last_size, result.last_position,
                 result.default_gravity, position, result.maximised, result.fullscreen);
    result.default_position = position == "center" ? FramePosition::CENTER : FramePosition::TOP_LEFT;
    return result;
}

JsonValue MediaZoomOptions::ToJson() const {
    return ToJsonList(media_scale_up, media_scale_down, preview_scale_up, preview_scale_down, exact_zooms_only,
                      scale_up_quality, scale_down_quality);
}

MediaZoomOptions MediaZoomOptions::FromJson(const JsonValue& value) {
    MediaZoomOptions result;
    ReadJsonList(value, result.media_scale_up, result.media_scale_down, result.preview_scale_up,
                 result.preview_scale_down, result.exact_zooms_only, result.scale_up_quality,
                 result.scale_down_quality);
    return result;
}

MediaViewOptions MediaViewOptions::FromJson(const JsonValue& value) {
    MediaViewOptions result;
    ReadJsonList(value, result.media_action, result.preview_action, result.zoom);
    return result;
}

std::optional<MediaViewOptions> MediaViewOptions::GetDefault(Mime mime) {
    constexpr auto FULL = MEDIA_VIEWER_SCALE_100, REGULAR = MEDIA_VIEWER_SCALE_MAX_REGULAR,
                   CANVAS = MEDIA_VIEWER_SCALE_TO_CANVAS;
    constexpr MediaZoomOptions to_canvas{CANVAS, CANVAS, CANVAS, CANVAS, false, ZOOM_LINEAR, ZOOM_LINEAR};
    constexpr MediaZoomOptions no_zoom{FULL, FULL, FULL, FULL, false, ZOOM_LINEAR, ZOOM_LINEAR};
    auto both = [](MediaViewerAction action, const MediaZoomOptions& zoom) {
        return MediaViewOptions{action, action, zoom};
    };

    if (!Contains(ALLOWED_MIMES, mime) || mime == IMAGE_BMP) return std::nullopt;
    if (mime == IMAGE_GIF || mime == IMAGE_APNG) {
        return both(MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL,
                    {REGULAR, REGULAR, CANVAS, CANVAS, true, ZOOM_LANCZOS4, ZOOM_AREA});
    }
    if (Contains(IMAGES, mime)) {
        return both(MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL,
                    {CANVAS, CANVAS, CANVAS, CANVAS, false, ZOOM_LANCZOS4, ZOOM_AREA});
    }
    if (Contains(VIDEO, mime)) {
        return both(MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL,
                    {FULL, REGULAR, CANVAS, CANVAS, true, ZOOM_LANCZOS4, ZOOM_AREA});
    }
    if (Contains(TARVEL_UPDATE_FILES, mime)) return both(MEDIA_VIEWER_ACTION_DO_NOT_SHOW, no_zoom);
    // No viewer embeds flash; the stored value has always been this one.
    if (mime == APPLICATION_FLASH && PLATFORM_WINDOWS) return both(MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED, to_canvas);
    return both(MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON, no_zoom);
}

SuggestedTags SuggestedTags::FromJson(const JsonValue& value) {
    return {tarvel::FromJson<decltype(favourites)>(At(value, "favourites"))};
}

// ---- families

template <class Name, class T>
OptionFamily<Name, T>::OptionFamily() {
    for (Name name : Name::All()) {
        if constexpr (requires { name.GetEntry().value; }) (*this)[name] = T(name.GetEntry().value);
    }
}

template <class Name, class T>
SerialisableItem OptionFamily<Name, T>::ToItem() const {
    auto entries = std::make_shared<SerialisableDictionary>();
    for (Name name : Name::All()) entries->Set(name.GetText(), client::ToItem((*this)[name]));
    entries->SetMissing(unknown_);
    if constexpr (is_object<T>) {
        return SerialisableItem(std::move(entries));
    } else {
        JsonMap map;
        for (const auto& [name, value] : *entries)
            map.emplace(name.template As<std::string>(), value.template As<JsonValue>());
        return SerialisableItem(JsonValue(std::move(map)));
    }
}

template <class Name, class T>
void OptionFamily<Name, T>::Merge(const SerialisableItem& stored) {
    auto merge = [this](std::string_view text, const SerialisableItem& value) {
        if (auto name = Name::Find(text)) {
            MergeItem((*this)[*name], value);
        } else {
            unknown_.Set(text, value);
        }
    };
    if constexpr (is_object<T>) {
        for (const auto& [name, value] : *stored.As<SerialisableDictionary>()) {
            IfFits([&, &name = name, &value = value] { merge(name.template As<std::string>(), value); });
        }
    } else {
        const auto map = stored.As<JsonValue>();
        for (const auto& member : AsMap(map)) merge(member.key(), SerialisableItem(member.value()));
    }
}

// ---- all of them

SerialisableDictionary OptionValues::ToDictionary() const {
    SerialisableDictionary result;
    ForEachFamily(*this, [&](const char* name, const auto& family) { result.Set(name, client::ToItem(family)); });
    result.SetMissing(unknown);
    return result;
}

void OptionValues::Merge(const SerialisableDictionary& stored) {
    for (const auto& [key, value] : stored) {
        std::string stored_name;
        if (!MergeItem(stored_name, key)) continue;
        bool is_known = false;
        ForEachFamily(*this, [&, &value = value](std::string_view name, auto& family) {
            if (name != stored_name) return;
            MergeItem(family, value);
            is_known = true;
        });
        if (!is_known) unknown.Set(stored_name, value);
    }
}

OptionValues::OptionValues() {
    string_lists["advanced_file_deletion_reasons"] = {"I do not like it.", "It is bad quality.",
                                                      "It is not appropriate for this client.",
                                                      "Temporary delete--I want to bring it back later."};
    keys["default_tag_service_search_page"] = COMBINED_TAG_SERVICE_KEY;
    keys["default_gug_key"] = GenerateKey();

    checker_options["default_thread_watcher_options"] =
        std::make_shared<CheckerOptions>(*GetDefaultCheckerOptions("thread"));
    checker_options["default_subscription_checker_options"] =
        std::make_shared<CheckerOptions>(*GetDefaultCheckerOptions("artist subscription"));

    FileImportOptions importing;
    importing.max_gif_size = 32 << 20;
    file_import_options["loud"] = std::make_shared<FileImportOptions>(importing);
    importing.presentation = {.new_files = true, .inbox = false, .archive = false};
    file_import_options["quiet"] = std::make_shared<FileImportOptions>(importing);

    const std::vector<TagSummaryGenerator::Row> names = {
        {"creator", "", ", "}, {"series", "", ", "}, {"title", "", ", "}};
    const std::vector<TagSummaryGenerator::Row> numbers = {
        {"volume", "v", "-"}, {"chapter", "c", "-"}, {"page", "p", "-"}};
    const std::vector<std::string> example_names = {"creator:a creator", "series:a series", "title:a title"};
    const std::vector<std::string> example_numbers = {"volume:3", "chapter:10", "page:330", "page:331", "page:332"};
    auto join = [](auto first, const auto& second) {
        first.insert(first.end(), second.begin(), second.end());
        return first;
    };
    auto generate = [](auto rows, const char* separator, auto example_tags) {
        auto generator = std::make_shared<TagSummaryGenerator>();
        generator->rows = std::move(rows);
        generator->separator = separator;
        generator->example_tags = std::move(example_tags);
        return generator;
    };
    tag_summary_generators["thumbnail_top"] = generate(names, " - ", example_names);
    tag_summary_generators["thumbnail_bottom_right"] = generate(numbers, "-", example_numbers);
    tag_summary_generators["media_viewer_top"] =
        generate(join(names, numbers), " - ", join(example_names, example_numbers));

    colours["default"] = {
        {COLOUR_THUMB_BACKGROUND, {255, 255, 255}},
        {COLOUR_THUMB_BACKGROUND_SELECTED, {217, 242, 255}},
        {COLOUR_THUMB_BACKGROUND_REMOTE, {32, 32, 36}},
        {COLOUR_THUMB_BACKGROUND_REMOTE_SELECTED, {64, 64, 72}},
        {COLOUR_THUMB_BORDER, {223, 227, 230}},
        {COLOUR_THUMB_BORDER_SELECTED, {1, 17, 26}},
        {COLOUR_THUMB_BORDER_REMOTE, {248, 208, 204}},
        {COLOUR_THUMB_BORDER_REMOTE_SELECTED, {227, 66, 52}},
        {COLOUR_THUMBGRID_BACKGROUND, {255, 255, 255}},
        {COLOUR_AUTOCOMPLETE_BACKGROUND, {235, 248, 255}},
        {COLOUR_MEDIA_BACKGROUND, {255, 255, 255}},
        {COLOUR_MEDIA_TEXT, {0, 0, 0}},
        {COLOUR_TAGS_BOX, {255, 255, 255}},
    };
    colours["darkmode"] = {
        {COLOUR_THUMB_BACKGROUND, {64, 64, 72}},
        {COLOUR_THUMB_BACKGROUND_SELECTED, {112, 128, 144}},
        {COLOUR_THUMB_BACKGROUND_REMOTE, {64, 13, 2}},
        {COLOUR_THUMB_BACKGROUND_REMOTE_SELECTED, {171, 39, 79}},
        {COLOUR_THUMB_BORDER, {145, 163, 176}},
        {COLOUR_THUMB_BORDER_SELECTED, {223, 227, 230}},
        {COLOUR_THUMB_BORDER_REMOTE, {248, 208, 204}},
        {COLOUR_THUMB_BORDER_REMOTE_SELECTED, {227, 66, 52}},
        {COLOUR_THUMBGRID_BACKGROUND, {52, 52, 52}},
        {COLOUR_AUTOCOMPLETE_BACKGROUND, {83, 98, 103}},
        {COLOUR_MEDIA_BACKGROUND, {52, 52, 52}},
        {COLOUR_MEDIA_TEXT, {112, 128, 144}},
        {COLOUR_TAGS_BOX, {0, 0, 0}},
    };

    for (Mime mime : ALLOWED_MIMES) {
        if (auto view = MediaViewOptions::GetDefault(mime)) media_view[mime] = *view;
    }
    for (Mime mime : SEARCHABLE_MIMES) media_launch[mime] = std::nullopt;
    media_zooms = {0.01, 0.05, 0.1, 0.15, 0.2, 0.3, 0.5, 0.7, 0.8, 0.9, 1.0, 1.1, 1.2, 1.5, 2.0, 3.0, 5.0, 10.0, 20.0};

    auto merge_all = [](ContentMergeAction tags, ContentMergeAction urls) {
        auto options = std::make_shared<DuplicateActionOptions>();
        options->tag_actions = {{DEFAULT_LOCAL_TAG_SERVICE_KEY, tags, std::make_shared<TagFilter>()}};
        options->sync_archive = true;
        options->sync_urls_action = urls;
        return options;
    };
    duplicate_action_options = {
        {DUPLICATE_BETTER, merge_all(CONTENT_MERGE_ACTION_MOVE, CONTENT_MERGE_ACTION_COPY)},
        {DUPLICATE_SAME_QUALITY, merge_all(CONTENT_MERGE_ACTION_TWO_WAY_MERGE, CONTENT_MERGE_ACTION_TWO_WAY_MERGE)},
        {DUPLICATE_ALTERNATE, std::make_shared<DuplicateActionOptions>()},
    };

    simple_downloader_formulae = std::make_shared<SerialisableList>();
    default_sort = std::make_shared<MediaSort>(SORT_FILES_BY_FILESIZE);
    fallback_sort = std::make_shared<MediaSort>(SORT_FILES_BY_IMPORT_TIME);
    default_collect = std::make_shared<MediaCollect>();
}

}  // namespace tarvel::client
