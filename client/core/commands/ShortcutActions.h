#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string_view>
#include <utility>

// What shortcuts are made of, and which actions each set of them may have. Names are stored, so they never change.

namespace tarvel::client {

enum ShortcutType : int {
    SHORTCUT_TYPE_KEYBOARD = 0,
    SHORTCUT_TYPE_MOUSE = 1,
};

enum ShortcutModifier : int {
    SHORTCUT_MODIFIER_CTRL = 0,  // the command key on macOS
    SHORTCUT_MODIFIER_ALT = 1,
    SHORTCUT_MODIFIER_SHIFT = 2,
};

// The sets that the client itself uses. All others are the user's own.
inline constexpr std::array<std::string_view, 6> SHORTCUTS_RESERVED_NAMES = {
    "archive_delete_filter", "duplicate_filter", "media", "main_gui", "media_viewer_browser", "media_viewer",
};

inline constexpr auto SHORTCUTS_MEDIA_ACTIONS = std::to_array<std::string_view>({
    "manage_file_tags",
    "manage_file_ratings",
    "manage_file_urls",
    "manage_file_notes",
    "archive_file",
    "inbox_file",
    "delete_file",
    "export_files",
    "export_files_quick_auto_export",
    "remove_file_from_view",
    "open_file_in_external_program",
    "open_selection_in_new_page",
    "launch_the_archive_delete_filter",
    "copy_bmp",
    "copy_file",
    "copy_path",
    "copy_sha256_hash",
    "get_similar_to_exact",
    "get_similar_to_very_similar",
    "get_similar_to_similar",
    "get_similar_to_speculative",
    "duplicate_media_set_alternate",
    "duplicate_media_set_alternate_collections",
    "duplicate_media_set_custom",
    "duplicate_media_set_focused_better",
    "duplicate_media_set_focused_king",
    "duplicate_media_set_same_quality",
    "open_known_url",
});

inline constexpr auto SHORTCUTS_MEDIA_VIEWER_ACTIONS = std::to_array<std::string_view>({
    "move_animation_to_previous_frame",
    "move_animation_to_next_frame",
    "switch_between_fullscreen_borderless_and_regular_framed_window",
    "pan_up",
    "pan_down",
    "pan_left",
    "pan_right",
    "zoom_in",
    "zoom_out",
    "switch_between_100_percent_and_canvas_zoom",
    "flip_darkmode",
});

inline constexpr auto SHORTCUTS_MEDIA_VIEWER_BROWSER_ACTIONS = std::to_array<std::string_view>({
    "view_next",
    "view_first",
    "view_last",
    "view_previous",
});

inline constexpr auto SHORTCUTS_MAIN_GUI_ACTIONS = std::to_array<std::string_view>({
    "refresh",
    "refresh_all_pages",
    "refresh_page_of_pages_pages",
    "new_page",
    "new_page_of_pages",
    "new_duplicate_filter_page",
    "new_gallery_downloader_page",
    "new_url_downloader_page",
    "new_simple_downloader_page",
    "new_watcher_downloader_page",
    "synchronised_wait_switch",
    "set_media_focus",
    "show_hide_splitters",
    "set_search_focus",
    "unclose_page",
    "close_page",
    "redo",
    "undo",
    "flip_darkmode",
    "check_all_import_folders",
    "flip_debug_force_idle_mode_do_not_set_this",
    "show_and_focus_manage_tags_favourite_tags",
    "show_and_focus_manage_tags_related_tags",
    "show_and_focus_manage_tags_file_lookup_script_tags",
    "show_and_focus_manage_tags_recent_tags",
    "focus_media_viewer",
});

inline constexpr auto SHORTCUTS_DUPLICATE_FILTER_ACTIONS = std::to_array<std::string_view>({
    "duplicate_filter_this_is_better_and_delete_other",
    "duplicate_filter_this_is_better_but_keep_both",
    "duplicate_filter_exactly_the_same",
    "duplicate_filter_alternates",
    "duplicate_filter_false_positive",
    "duplicate_filter_custom_action",
    "duplicate_filter_skip",
    "duplicate_filter_back",
});

inline constexpr auto SHORTCUTS_ARCHIVE_DELETE_FILTER_ACTIONS = std::to_array<std::string_view>({
    "archive_delete_filter_keep",
    "archive_delete_filter_delete",
    "archive_delete_filter_skip",
    "archive_delete_filter_back",
});

// What a key goes on doing while it is held down. All other actions need a press each: they decide about files that the
// user has not even seen yet, or open and close windows.
inline constexpr auto REPEATING_ACTIONS = std::to_array<std::string_view>({
    "view_next",
    "view_previous",
    "archive_delete_filter_skip",
    "duplicate_filter_skip",
    "move_animation_to_previous_frame",
    "move_animation_to_next_frame",
    "pan_up",
    "pan_down",
    "pan_left",
    "pan_right",
    "zoom_in",
    "zoom_out",
    "undo",
    "redo",
});

template <size_t... N>
constexpr auto JoinActions(const std::array<std::string_view, N>&... groups) {
    std::array<std::string_view, (N + ...)> result;
    auto end = result.begin();
    ((end = std::copy(groups.begin(), groups.end(), end)), ...);
    return result;
}
inline constexpr auto DUPLICATE_FILTER_SET_ACTIONS =
    JoinActions(SHORTCUTS_DUPLICATE_FILTER_ACTIONS, SHORTCUTS_MEDIA_ACTIONS, SHORTCUTS_MEDIA_VIEWER_ACTIONS);
inline constexpr auto CUSTOM_SET_ACTIONS = JoinActions(SHORTCUTS_MEDIA_ACTIONS, SHORTCUTS_MEDIA_VIEWER_ACTIONS);

// The actions that the editor of a set offers. "custom" stands for all sets of the user's own.
inline constexpr std::pair<std::string_view, std::span<const std::string_view>>
    simple_shortcut_name_to_action_lookup[] = {
        {"media", SHORTCUTS_MEDIA_ACTIONS},
        {"media_viewer", SHORTCUTS_MEDIA_VIEWER_ACTIONS},
        {"media_viewer_browser", SHORTCUTS_MEDIA_VIEWER_BROWSER_ACTIONS},
        {"main_gui", SHORTCUTS_MAIN_GUI_ACTIONS},
        {"duplicate_filter", DUPLICATE_FILTER_SET_ACTIONS},
        {"archive_delete_filter", SHORTCUTS_ARCHIVE_DELETE_FILTER_ACTIONS},
        {"custom", CUSTOM_SET_ACTIONS},
};

inline constexpr std::string_view SHORTCUT_HELP =
    R"(You can set up many custom shortcuts in file->shortcuts. Please check that to see your current mapping.

Some shortcuts remain hardcoded, however:

- While Browsing -
Ctrl + A - Select all
Escape - Deselect all
Ctrl + C - Copy selected files to clipboard

- In Media Viewer -
Shift-LeftClick-Drag - Drag (in Filter)
Ctrl + MouseWheel - Zoom
Z - Zoom Full/Fit)";

}  // namespace tarvel::client
