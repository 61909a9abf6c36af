#include "client/core/options/LegacyOptions.h"

namespace tarvel::client {

namespace {

template <class Options, class Act>
void ForEachPredicate(Options& options, const Act& act) {
    act("age", options.age);
    act("duration", options.duration);
    act("height", options.height);
    act("limit", options.limit);
    act("mime", options.mime);
    act("num_tags", options.num_tags);
    act("ratio", options.ratio);
    act("size", options.size);
    act("width", options.width);
    act("num_words", options.num_words);
    act("num_pixels", options.num_pixels);
    act("hamming_distance", options.hamming_distance);
}

// Nothing reads play_dumper_noises, preview_cache_size and maintenance_delete_orphans_period any more. They are kept as
// they were stored.
template <class Options, class Act>
void ForEachOption(Options& options, const Act& act) {
    act("play_dumper_noises", options.play_dumper_noises);
    act("export_path", options.export_path);
    act("hpos", options.hpos);
    act("vpos", options.vpos);
    act("thumbnail_cache_size", options.thumbnail_cache_size);
    act("preview_cache_size", options.preview_cache_size);
    act("fullscreen_cache_size", options.fullscreen_cache_size);
    act("thumbnail_dimensions", options.thumbnail_dimensions);
    act("password", options.password);
    act("default_gui_session", options.default_gui_session);
    act("idle_period", options.idle_period);
    act("idle_mouse_period", options.idle_mouse_period);
    act("idle_cpu_max", options.idle_cpu_max);
    act("idle_normal", options.idle_normal);
    act("idle_shutdown", options.idle_shutdown);
    act("idle_shutdown_max_minutes", options.idle_shutdown_max_minutes);
    act("maintenance_delete_orphans_period", options.maintenance_delete_orphans_period);
    act("trash_max_age", options.trash_max_age);
    act("trash_max_size", options.trash_max_size);
    act("remove_trashed_files", options.remove_trashed_files);
    act("remove_filtered_files", options.remove_filtered_files);
    act("gallery_file_limit", options.gallery_file_limit);
    act("always_embed_autocompletes", options.always_embed_autocompletes);
    act("confirm_trash", options.confirm_trash);
    act("confirm_archive", options.confirm_archive);
    act("delete_to_recycle_bin", options.delete_to_recycle_bin);
    act("animation_start_position", options.animation_start_position);
    act("hide_preview", options.hide_preview);
    act("regex_favourites", options.regex_favourites);
    act("file_system_predicates", options.file_system_predicates);
    act("namespace_colours", options.namespace_colours);
    act("sort_by", options.sort_by);
    act("show_all_tags_in_autocomplete", options.show_all_tags_in_autocomplete);
    act("proxy", options.proxy);
    act("confirm_client_exit", options.confirm_client_exit);
    act("default_tag_repository", options.default_tag_repository);
    act("default_tag_sort", options.default_tag_sort);
    act("pause_export_folders_sync", options.pause_export_folders_sync);
    act("pause_import_folders_sync", options.pause_import_folders_sync);
    act("pause_repo_sync", options.pause_repo_sync);
    act("pause_subs_sync", options.pause_subs_sync);
    act("rating_dialog_position", options.rating_dialog_position);
}

// Older settings kept some lengths as lists; either is read.
template <class T>
void ReadIfFits(const YamlValue& stored, const char* key, T& value) {
    if (!stored.Has(key)) return;
    try {
        value = stored.Get<T>(key);
    } catch (const SerialisationException&) {
    }
}

}  // namespace

YamlValue LegacyOptions::FileSystemPredicates::ToYaml() const {
    YamlValue result;
    ForEachPredicate(*this, [&](const char* key, const auto& value) { result.Set(key, value); });
    return result;
}

LegacyOptions::FileSystemPredicates LegacyOptions::FileSystemPredicates::FromYaml(const YamlValue& stored) {
    FileSystemPredicates result;
    ForEachPredicate(result, [&](const char* key, auto& value) { ReadIfFits(stored, key, value); });
    return result;
}

LegacyOptions::LegacyOptions() {
    regex_favourites = {
        {R"([1-9]+\d*(?=.{4}$))", "\u20260074.jpg -> 74"},
        {PLATFORM_WINDOWS ? R"([^\\]+?(?=\s-))" : R"([^/]+?(?=\s-))",
         R"(E:\my collection\author name - v4c1p0074.jpg -> author name)"},
    };
    namespace_colours = {
        {"system", {153, 101, 21}}, {"meta", {0, 0, 0}},        {"creator", {170, 0, 0}},
        {"studio", {128, 0, 0}},    {"character", {0, 170, 0}}, {"person", {0, 128, 0}},
        {"series", {170, 0, 170}},  {"", {0, 111, 250}},        {std::nullopt, {114, 160, 193}},
    };
    sort_by = {
        {"namespaces", {"series", "creator", "title", "volume", "chapter", "page"}},
        {"namespaces", {"creator", "series", "title", "volume", "chapter", "page"}},
    };
}

Colour LegacyOptions::GetNamespaceColour(const std::string& tag_namespace) const {
    auto found = namespace_colours.find(tag_namespace);
    if (found == namespace_colours.end()) found = namespace_colours.find(std::nullopt);
    if (found == namespace_colours.end()) return {};
    auto [red, green, blue] = found->second;
    return {red, green, blue};
}

YamlValue LegacyOptions::ToYaml() const {
    YamlValue result = unknown_;
    ForEachOption(*this, [&](const char* key, const auto& value) { result.Set(key, value); });
    return result;
}

LegacyOptions LegacyOptions::FromYaml(const YamlValue& stored) {
    LegacyOptions result;
    result.unknown_ = stored;
    ForEachOption(result, [&](const char* key, auto& value) { ReadIfFits(stored, key, value); });
    return result;
}

}  // namespace tarvel::client
