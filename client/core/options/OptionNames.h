#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <optional>
#include <string_view>
#include <utility>

#include "foundation/base/model/Constants.h"
#include "foundation/base/serialisation/Json.h"

// The names of the client's simple options, with their defaults. An option added here is in every client at its next
// start. Times are seconds unless the name says otherwise.

namespace tarvel::client {

template <class T>
struct OptionEntry {
    std::string_view name;
    T value;
};
struct OptionEntryWithoutValue {  // OptionValues makes the default
    std::string_view name;
};

// One of the options of a table. Made from a text in the program, which does not compile unless the table has it:
//
//     if (options.GetBoolean("show_namespaces")) ...
template <const auto& TABLE>
class OptionName {
public:
    static constexpr size_t COUNT = std::size(TABLE);

    consteval OptionName(const char* name) : index_(FindIndex(name)) {
        if (index_ == COUNT) throw "There is no option of this name and kind!";
    }

    // Looks an option up by a name that is known only at run time.
    static constexpr std::optional<OptionName> Find(std::string_view name) {
        size_t index = FindIndex(name);
        return index == COUNT ? std::nullopt : std::optional(OptionName(index));
    }
    static constexpr std::array<OptionName, COUNT> All() {
        return []<size_t... I>(std::index_sequence<I...>) {
            return std::array<OptionName, COUNT>{OptionName(I)...};
        }(std::make_index_sequence<COUNT>());
    }
    constexpr const auto& GetEntry() const { return TABLE[index_]; }
    constexpr std::string_view GetText() const { return TABLE[index_].name; }
    constexpr size_t GetIndex() const { return index_; }

private:
    constexpr explicit OptionName(size_t index) : index_(index) {}
    static constexpr size_t FindIndex(std::string_view name) {
        size_t index = 0;
        while (index < COUNT && TABLE[index].name != name) ++index;
        return index;
    }

    size_t index_;
};

inline constexpr OptionEntry<bool> BOOLEAN_OPTIONS[] = {
    {"advanced_mode", false},
    {"always_show_hover_windows", false},
    {"apply_all_parents_to_all_services", false},
    {"apply_all_siblings_to_all_services", false},
    {"filter_inbox_and_archive_predicates", false},
    {"discord_dnd_fix", false},
    {"secret_discord_dnd_fix", false},
    {"disable_cv_for_gifs", false},
    {"set_search_focus_on_page_change", false},
    {"allow_remove_on_manage_tags_input", true},
    {"add_parents_on_manage_tags", true},
    {"replace_siblings_on_manage_tags", true},
    {"yes_no_on_remove_on_manage_tags", true},
    {"show_related_tags", false},
    {"show_file_lookup_script_tags", false},
    {"hide_message_manager_on_gui_iconise", PLATFORM_OSX},
    {"hide_message_manager_on_gui_deactive", false},
    {"load_images_with_fallback_library", false},
    {"use_system_ffmpeg", false},
    {"maintain_similar_files_duplicate_pairs_during_idle", false},
    {"show_namespaces", true},
    {"verify_regular_https", true},
    {"reverse_page_shift_drag_behaviour", false},
    {"anchor_and_hide_canvas_drags", PLATFORM_WINDOWS},
    {"touchscreen_canvas_drags_unanchor", false},
    {"thumbnail_fill", false},
    {"import_page_progress_display", true},
    {"process_subs_in_random_order", true},
    {"ac_select_first_with_count", false},
    {"saving_sash_positions_on_exit", true},
    {"file_maintenance_during_idle", true},
    {"file_maintenance_during_active", true},
    {"save_page_sort_on_change", false},
    {"pause_all_new_network_traffic", false},
    {"pause_all_file_queues", false},
    {"pause_all_watcher_checkers", false},
    {"pause_all_gallery_searches", false},
    {"notebook_tabs_on_left", false},
    {"popup_message_force_min_width", false},
    {"always_show_iso_time", false},
    {"use_advanced_file_deletion_dialog", false},
    {"show_new_on_file_seed_short_summary", false},
    {"show_deleted_on_file_seed_short_summary", false},
    {"only_save_last_session_during_idle", false},
    {"do_human_sort_on_hdd_file_import_paths", true},
    {"highlight_new_watcher", true},
    {"highlight_new_query", true},
    {"delete_files_after_export", false},
    {"file_viewing_statistics_active", true},
    {"file_viewing_statistics_active_on_dupe_filter", false},
    {"file_system_waits_on_wakeup", false},
    {"always_show_system_everything", false},
    {"watch_clipboard_for_watcher_urls", false},
    {"watch_clipboard_for_other_recognised_urls", false},
    {"autocomplete_results_fetch_automatically", true},
};
using BooleanOption = OptionName<BOOLEAN_OPTIONS>;

inline constexpr OptionEntry<int64_t> INTEGER_OPTIONS[] = {
    {"video_buffer_size_mb", 96},
    {"related_tags_search_1_duration_ms", 250},
    {"related_tags_search_2_duration_ms", 2000},
    {"related_tags_search_3_duration_ms", 6000},
    {"suggested_tags_width", 300},
    {"similar_files_duplicate_pairs_search_distance", 0},
    {"default_new_page_goes", 3},  // NEW_PAGE_GOES_FAR_RIGHT
    {"max_page_name_chars", 20},
    {"page_file_count_display", 0},  // PAGE_FILE_COUNT_DISPLAY_ALL
    {"network_timeout", 10},
    {"thumbnail_visibility_scroll_percent", 75},
    {"total_pages_warning", 165},
    {"last_session_save_period_minutes", 5},
    {"shutdown_work_period", 86400},
    {"max_network_jobs", 15},
    {"max_network_jobs_per_domain", 3},
    {"max_simultaneous_subscriptions", 1},
    {"gallery_page_wait_period_pages", 15},
    {"gallery_page_wait_period_subscriptions", 5},
    {"watcher_page_wait_period", 5},
    {"popup_message_character_width", 56},
    {"video_thumbnail_percentage_in", 35},
    {"duplicate_comparison_score_higher_jpeg_quality", 10},
    {"duplicate_comparison_score_much_higher_jpeg_quality", 20},
    {"duplicate_comparison_score_higher_filesize", 10},
    {"duplicate_comparison_score_much_higher_filesize", 20},
    {"duplicate_comparison_score_higher_resolution", 20},
    {"duplicate_comparison_score_much_higher_resolution", 50},
    {"duplicate_comparison_score_more_tags", 8},
    {"duplicate_comparison_score_older", 4},
    {"thumbnail_cache_timeout", 86400},
    {"image_cache_timeout", 600},
    {"thumbnail_border", 1},
    {"thumbnail_margin", 2},
    {"file_maintenance_idle_throttle_files", 1},
    {"file_maintenance_idle_throttle_time_delta", 2},
    {"file_maintenance_active_throttle_files", 1},
    {"file_maintenance_active_throttle_time_delta", 20},
    {"subscription_network_error_delay", 43200},
    {"subscription_other_error_delay", 129600},
    {"downloader_network_error_delay", 5400},
    {"file_viewing_stats_menu_display", 2},  // ..._MEDIA_AND_PREVIEW_IN_SUBMENU
    {"number_of_gui_session_backups", 10},
};
using IntegerOption = OptionName<INTEGER_OPTIONS>;

// For these options, std::nullopt means that the feature is off.
inline constexpr OptionEntry<std::optional<int64_t>> NONEABLE_INTEGER_OPTIONS[] = {
    {"forced_search_limit", std::nullopt},
    {"disk_cache_maintenance_mb", 256},
    {"disk_cache_init_period", 4},
    {"num_recent_tags", 20},
    {"maintenance_vacuum_period_days", 30},
    {"duplicate_background_switch_intensity", 3},
    {"last_review_bandwidth_search_distance", 604800},
    {"file_viewing_statistics_media_min_time", 2},
    {"file_viewing_statistics_media_max_time", 600},
    {"file_viewing_statistics_preview_min_time", 5},
    {"file_viewing_statistics_preview_max_time", 60},
    {"autocomplete_exact_match_threshold", 2},
    {"subscription_file_error_cancel_threshold", 5},
};
using NoneableIntegerOption = OptionName<NONEABLE_INTEGER_OPTIONS>;

inline constexpr OptionEntry<std::string_view> STRING_OPTIONS[] = {
    {"main_gui_title", "tarvel client"},
    {"namespace_connector", ":"},
    {"export_phrase", "{hash}"},
    {"current_colourset", "default"},
    {"favourite_simple_downloader_formula", "all files linked by images in page"},
    {"thumbnail_scroll_rate", "1.0"},
    {"pause_character", "\u23F8"},
    {"stop_character", "\u23F9"},
    {"default_gug_name", "wikimedia commons search"},
    {"has_audio_label", "\U0001F50A"},
};
using StringOption = OptionName<STRING_OPTIONS>;

inline constexpr OptionEntry<std::optional<std::string_view>> NONEABLE_STRING_OPTIONS[] = {
    {"favourite_file_lookup_script", "wikimedia commons sha1"},
    {"suggested_tags_layout", "notebook"},
    {"backup_path", std::nullopt},
    {"web_browser_path", std::nullopt},
    {"last_png_export_dir", std::nullopt},
    {"media_background_bmp_path", std::nullopt},
    {"http_proxy", std::nullopt},
    {"https_proxy", std::nullopt},
};
using NoneableStringOption = OptionName<NONEABLE_STRING_OPTIONS>;

inline constexpr OptionEntryWithoutValue STRING_LIST_OPTIONS[] = {
    {"default_media_viewer_custom_shortcuts"},
    {"favourite_tags"},
    {"advanced_file_deletion_reasons"},
};
using StringListOption = OptionName<STRING_LIST_OPTIONS>;

inline constexpr OptionEntryWithoutValue KEY_OPTIONS[] = {
    {"default_tag_service_search_page"},
    {"default_gug_key"},
};
using KeyOption = OptionName<KEY_OPTIONS>;

inline constexpr OptionEntryWithoutValue KEY_LIST_OPTIONS[] = {
    {"default_neighbouring_txt_tag_service_keys"},
};
using KeyListOption = OptionName<KEY_LIST_OPTIONS>;

inline constexpr OptionEntryWithoutValue CHECKER_OPTIONS[] = {
    {"default_thread_watcher_options"},
    {"default_subscription_checker_options"},
};
using CheckerOptionsName = OptionName<CHECKER_OPTIONS>;

inline constexpr OptionEntryWithoutValue FILE_IMPORT_OPTIONS[] = {{"quiet"}, {"loud"}};
using FileImportOptionsName = OptionName<FILE_IMPORT_OPTIONS>;

inline constexpr OptionEntryWithoutValue TAG_SUMMARY_GENERATORS[] = {
    {"thumbnail_top"}, {"thumbnail_bottom_right"}, {"media_viewer_top"}};
using TagSummaryGeneratorName = OptionName<TAG_SUMMARY_GENERATORS>;

// Where and how large a window opens.
enum class FramePosition { TOP_LEFT, CENTER };
struct FrameLocation {
    using Point = std::pair<int, int>;

    bool remember_size = false;
    bool remember_position = false;
    std::optional<Point> last_size = {};
    std::optional<Point> last_position = {};
    std::pair<double, double> default_gravity{-1, -1};  // part of the parent's width and height; -1: fits the content
    FramePosition default_position = FramePosition::TOP_LEFT;
    bool maximised = false;
    bool fullscreen = false;

    bool operator==(const FrameLocation&) const = default;
    JsonValue ToJson() const;
    static FrameLocation FromJson(const JsonValue& value);
};

inline constexpr OptionEntry<FrameLocation> FRAME_LOCATIONS[] = {
    {"file_import_status", {true, true}},
    {"gallery_import_log", {true, true}},
    {"local_import_filename_tagging", {true, false}},
    {"main_gui", {true, true, {{800, 600}}, {{20, 20}}, {-1, -1}, FramePosition::TOP_LEFT, true}},
    {"manage_options_dialog", {}},
    {"manage_subscriptions_dialog", {true, true, {}, {}, {1, -1}}},
    {"edit_subscription_dialog", {true, true, {}, {}, {1, -1}}},
    {"manage_tags_dialog", {false, false, {}, {}, {-1, 1}}},
    {"manage_tags_frame", {false, false, {}, {}, {-1, 1}}},
    {"media_viewer", {true, true, {{640, 480}}, {{70, 70}}, {-1, -1}, FramePosition::TOP_LEFT, true, true}},
    {"review_services", {false, true}},
    {"regular_dialog", {}},
    {"deeply_nested_dialog", {}},
    {"regular_center_dialog", {false, false, {}, {}, {-1, -1}, FramePosition::CENTER}},
};
using FrameName = OptionName<FRAME_LOCATIONS>;

}  // namespace tarvel::client
