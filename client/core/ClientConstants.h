#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "foundation/base/Bytes.h"
#include "foundation/base/TextLookup.h"
#include "foundation/base/model/Enumerations.h"
#include "foundation/base/model/Mimes.h"

// The client's own enumerations and reserved keys. Their values are stored and never change their meaning.

namespace tarvel::client {

// Built-in services have fixed keys.
inline const ServiceKey DEFAULT_LOCAL_TAG_SERVICE_KEY{"local tags"};
inline const ServiceKey LOCAL_FILE_SERVICE_KEY{"local files"};
inline const ServiceKey LOCAL_UPDATE_SERVICE_KEY{"repository updates"};
inline const ServiceKey LOCAL_BOORU_SERVICE_KEY{"local booru"};
inline const ServiceKey LOCAL_NOTES_SERVICE_KEY{"local notes"};
inline const ServiceKey CLIENT_API_SERVICE_KEY{"client api"};
inline const ServiceKey TRASH_SERVICE_KEY{"trash"};
inline const ServiceKey COMBINED_LOCAL_FILE_SERVICE_KEY{"all local files"};
inline const ServiceKey COMBINED_FILE_SERVICE_KEY{"all known files"};
inline const ServiceKey COMBINED_TAG_SERVICE_KEY{"all known tags"};
inline const ServiceKey TEST_SERVICE_KEY{"test service"};

// The perceptual hash of a blank image.
inline const Bytes BLANK_PHASH{"\x80\x00\x00\x00\x00\x00\x00\x00", 8};

enum IdleShutdownAction : int {
    IDLE_NOT_ON_SHUTDOWN = 0,
    IDLE_ON_SHUTDOWN = 1,
    IDLE_ON_SHUTDOWN_ASK_FIRST = 2,
};
inline constexpr TextLookup<IdleShutdownAction, 3> idle_string_lookup{{{
    {IDLE_NOT_ON_SHUTDOWN, "do not run jobs on shutdown"},
    {IDLE_ON_SHUTDOWN, "run jobs on shutdown if needed"},
    {IDLE_ON_SHUTDOWN_ASK_FIRST, "run jobs on shutdown if needed, but ask first"},
}}};

enum ImportFolderAction : int {
    IMPORT_FOLDER_DELETE = 0,
    IMPORT_FOLDER_IGNORE = 1,
    IMPORT_FOLDER_MOVE = 2,
};
inline constexpr TextLookup<ImportFolderAction, 3> import_folder_string_lookup{{{
    {IMPORT_FOLDER_DELETE, "delete the file"},
    {IMPORT_FOLDER_IGNORE, "leave the file alone, do not reattempt it"},
    {IMPORT_FOLDER_MOVE, "move the file"},
}}};

enum MediaViewerAction : int {
    MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL = 0,
    MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL_PAUSED = 1,
    MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED = 2,
    MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED_PAUSED = 3,
    MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON = 4,
    MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY = 5,
    MEDIA_VIEWER_ACTION_DO_NOT_SHOW = 6,
};
inline constexpr TextLookup<MediaViewerAction, 7> media_viewer_action_string_lookup{{{
    {MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL, "show as normal"},
    {MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL_PAUSED, "show as normal, but start paused"},
    {MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED, "show, but initially behind an embed button"},
    {MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED_PAUSED, "show, but initially behind an embed button, and start paused"},
    {MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON, "show an 'open externally' button"},
    {MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY,
     "do not show in the media viewer. on thumbnail activation, open externally"},
    {MEDIA_VIEWER_ACTION_DO_NOT_SHOW, "do not show at all"},
}}};

// Returns whether the viewer supports this action for the file type. Flash is never embedded.
constexpr bool CanShowMediaAs(Mime mime, MediaViewerAction action) {
    if (Contains(VIDEO, mime) || mime == IMAGE_GIF || mime == IMAGE_APNG) {
        return action != MEDIA_VIEWER_ACTION_DO_NOT_SHOW;
    }
    if (Contains(IMAGES, mime)) {
        return action == MEDIA_VIEWER_ACTION_SHOW_AS_NORMAL || action == MEDIA_VIEWER_ACTION_SHOW_BEHIND_EMBED ||
               action == MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON ||
               action == MEDIA_VIEWER_ACTION_DO_NOT_SHOW_ON_ACTIVATION_OPEN_EXTERNALLY;
    }
    return action >= MEDIA_VIEWER_ACTION_SHOW_OPEN_EXTERNALLY_BUTTON;
}

enum MediaViewerScale : int {
    MEDIA_VIEWER_SCALE_100 = 0,
    MEDIA_VIEWER_SCALE_MAX_REGULAR = 1,
    MEDIA_VIEWER_SCALE_TO_CANVAS = 2,
};
inline constexpr TextLookup<MediaViewerScale, 3> media_viewer_scale_string_lookup{{{
    {MEDIA_VIEWER_SCALE_100, "show at 100%"},
    {MEDIA_VIEWER_SCALE_MAX_REGULAR, "scale to the largest regular zoom that fits"},
    {MEDIA_VIEWER_SCALE_TO_CANVAS, "scale to the canvas size"},
}}};

enum NewPageGoes : int {
    NEW_PAGE_GOES_FAR_LEFT = 0,
    NEW_PAGE_GOES_LEFT_OF_CURRENT = 1,
    NEW_PAGE_GOES_RIGHT_OF_CURRENT = 2,
    NEW_PAGE_GOES_FAR_RIGHT = 3,
};
inline constexpr TextLookup<NewPageGoes, 4> new_page_goes_string_lookup{{{
    {NEW_PAGE_GOES_FAR_LEFT, "the far left"},
    {NEW_PAGE_GOES_LEFT_OF_CURRENT, "left of current page tab"},
    {NEW_PAGE_GOES_RIGHT_OF_CURRENT, "right of current page tab"},
    {NEW_PAGE_GOES_FAR_RIGHT, "the far right"},
}}};

enum NetworkContextType : int {
    NETWORK_CONTEXT_GLOBAL = 0,
    NETWORK_CONTEXT_TARVEL = 1,
    NETWORK_CONTEXT_DOMAIN = 2,
    NETWORK_CONTEXT_DOWNLOADER = 3,
    NETWORK_CONTEXT_DOWNLOADER_PAGE = 4,
    NETWORK_CONTEXT_SUBSCRIPTION = 5,
    NETWORK_CONTEXT_WATCHER_PAGE = 6,
};
inline constexpr TextLookup<NetworkContextType, 7> network_context_type_string_lookup{{{
    {NETWORK_CONTEXT_GLOBAL, "global"},
    {NETWORK_CONTEXT_TARVEL, "tarvel service"},
    {NETWORK_CONTEXT_DOMAIN, "web domain"},
    {NETWORK_CONTEXT_DOWNLOADER, "downloader"},
    {NETWORK_CONTEXT_DOWNLOADER_PAGE, "downloader page"},
    {NETWORK_CONTEXT_SUBSCRIPTION, "subscription"},
    {NETWORK_CONTEXT_WATCHER_PAGE, "watcher page"},
}}};

inline constexpr TextLookup<NetworkContextType, 7> network_context_type_description_lookup{{{
    {NETWORK_CONTEXT_GLOBAL, "All network traffic, no matter the source or destination."},
    {NETWORK_CONTEXT_TARVEL, "Network traffic going to or from a tarvel service."},
    {NETWORK_CONTEXT_DOMAIN, "Network traffic going to or from a web domain (or a subdomain)."},
    {NETWORK_CONTEXT_DOWNLOADER, "Network traffic going through a downloader. This is no longer used."},
    {NETWORK_CONTEXT_DOWNLOADER_PAGE,
     "Network traffic going through a single downloader page. This is an ephemeral context--it will not be saved "
     "through a client restart. It is useful to throttle individual downloader pages so they give the db and other "
     "import pages time to do work."},
    {NETWORK_CONTEXT_SUBSCRIPTION,
     "Network traffic going through a subscription query. Each query gets its own network context, named "
     "'[subscription name]: [query text]'."},
    {NETWORK_CONTEXT_WATCHER_PAGE,
     "Network traffic going through a single watcher page. This is an ephemeral context--it will not be saved through "
     "a client restart. It is useful to throttle individual watcher pages so they give the db and other import pages "
     "time to do work."},
}}};

enum PageFileCountDisplay : int {
    PAGE_FILE_COUNT_DISPLAY_ALL = 0,
    PAGE_FILE_COUNT_DISPLAY_NONE = 1,
    PAGE_FILE_COUNT_DISPLAY_ONLY_IMPORTERS = 2,
};
inline constexpr TextLookup<PageFileCountDisplay, 3> page_file_count_display_string_lookup{{{
    {PAGE_FILE_COUNT_DISPLAY_ALL, "for all pages"},
    {PAGE_FILE_COUNT_DISPLAY_NONE, "for no pages"},
    {PAGE_FILE_COUNT_DISPLAY_ONLY_IMPORTERS, "for import pages"},
}}};

enum ShortcutMouse : int {
    SHORTCUT_MOUSE_LEFT = 0,
    SHORTCUT_MOUSE_RIGHT = 1,
    SHORTCUT_MOUSE_MIDDLE = 2,
    SHORTCUT_MOUSE_SCROLL_UP = 3,
    SHORTCUT_MOUSE_SCROLL_DOWN = 4,
    SHORTCUT_MOUSE_SCROLL_LEFT = 5,
    SHORTCUT_MOUSE_SCROLL_RIGHT = 6,
};
inline constexpr TextLookup<ShortcutMouse, 7> shortcut_mouse_string_lookup{{{
    {SHORTCUT_MOUSE_LEFT, "left-click"},
    {SHORTCUT_MOUSE_RIGHT, "right-click"},
    {SHORTCUT_MOUSE_MIDDLE, "middle-click"},
    {SHORTCUT_MOUSE_SCROLL_UP, "scroll up"},
    {SHORTCUT_MOUSE_SCROLL_DOWN, "scroll down"},
    {SHORTCUT_MOUSE_SCROLL_LEFT, "scroll left"},
    {SHORTCUT_MOUSE_SCROLL_RIGHT, "scroll right"},
}}};

enum ImportStatus : int {
    STATUS_UNKNOWN = 0,
    STATUS_SUCCESSFUL_AND_NEW = 1,
    STATUS_SUCCESSFUL_BUT_REDUNDANT = 2,
    STATUS_DELETED = 3,
    STATUS_ERROR = 4,
    STATUS_NEW = 5,
    STATUS_PAUSED = 6,
    STATUS_VETOED = 7,
    STATUS_SKIPPED = 8,
};
inline constexpr TextLookup<ImportStatus, 9> status_string_lookup{{{
    {STATUS_UNKNOWN, ""},
    {STATUS_SUCCESSFUL_AND_NEW, "successful"},
    {STATUS_SUCCESSFUL_BUT_REDUNDANT, "already in db"},
    {STATUS_DELETED, "deleted"},
    {STATUS_ERROR, "error"},
    {STATUS_NEW, "new"},
    {STATUS_PAUSED, "paused"},
    {STATUS_VETOED, "ignored"},
    {STATUS_SKIPPED, "skipped"},
}}};

enum ZoomQuality : int {
    ZOOM_NEAREST = 0,
    ZOOM_LINEAR = 1,
    ZOOM_AREA = 2,
    ZOOM_CUBIC = 3,
    ZOOM_LANCZOS4 = 4,
};
inline constexpr TextLookup<ZoomQuality, 5> zoom_string_lookup{{{
    {ZOOM_NEAREST, "nearest neighbour"},
    {ZOOM_LINEAR, "bilinear interpolation"},
    {ZOOM_AREA, "pixel area resampling"},
    {ZOOM_CUBIC, "4x4 bilinear interpolation"},
    {ZOOM_LANCZOS4, "8x8 Lanczos interpolation"},
}}};

inline constexpr std::array SUCCESSFUL_IMPORT_STATES = {STATUS_SUCCESSFUL_AND_NEW, STATUS_SUCCESSFUL_BUT_REDUNDANT};
inline constexpr std::array UNSUCCESSFUL_IMPORT_STATES = {STATUS_DELETED, STATUS_ERROR, STATUS_VETOED};
inline constexpr std::array FAILED_IMPORT_STATES = {STATUS_ERROR, STATUS_VETOED};

enum ApplicationCommandType : int {
    APPLICATION_COMMAND_TYPE_SIMPLE = 0,
    APPLICATION_COMMAND_TYPE_CONTENT = 1,
};

// Where a file's menu says how often it was viewed.
enum FileViewingStatsMenuDisplay : int {
    FILE_VIEWING_STATS_MENU_DISPLAY_NONE = 0,
    FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_ONLY = 1,
    FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_IN_SUBMENU = 2,
    FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_STACKED = 3,
    FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_SUMMED = 4,
};

enum ShutdownTimestampType : int {
    SHUTDOWN_TIMESTAMP_VACUUM = 0,
    SHUTDOWN_TIMESTAMP_FATTEN_AC_CACHE = 1,
    SHUTDOWN_TIMESTAMP_DELETE_ORPHANS = 2,
};

// What the sets of colours in the options give a colour to.
enum ColourSlot : int {
    COLOUR_THUMB_BACKGROUND = 0,
    COLOUR_THUMB_BACKGROUND_SELECTED = 1,
    COLOUR_THUMB_BACKGROUND_REMOTE = 2,
    COLOUR_THUMB_BACKGROUND_REMOTE_SELECTED = 3,
    COLOUR_THUMB_BORDER = 4,
    COLOUR_THUMB_BORDER_SELECTED = 5,
    COLOUR_THUMB_BORDER_REMOTE = 6,
    COLOUR_THUMB_BORDER_REMOTE_SELECTED = 7,
    COLOUR_THUMBGRID_BACKGROUND = 8,
    COLOUR_AUTOCOMPLETE_BACKGROUND = 9,
    COLOUR_MEDIA_BACKGROUND = 10,
    COLOUR_MEDIA_TEXT = 11,
    COLOUR_TAGS_BOX = 12,
};

enum FilterRule : int {
    FILTER_WHITELIST = 0,
    FILTER_BLACKLIST = 1,
};

// Which files of a selection an operation takes.
enum Discriminant : int {
    DISCRIMINANT_INBOX = 0,
    DISCRIMINANT_LOCAL = 1,
    DISCRIMINANT_NOT_LOCAL = 2,
    DISCRIMINANT_ARCHIVE = 3,
    DISCRIMINANT_DOWNLOADING = 4,
    DISCRIMINANT_LOCAL_BUT_NOT_IN_TRASH = 5,
};

enum TagSortType : int {
    SORT_BY_LEXICOGRAPHIC_ASC = 8,
    SORT_BY_LEXICOGRAPHIC_DESC = 9,
    SORT_BY_INCIDENCE_ASC = 10,
    SORT_BY_INCIDENCE_DESC = 11,
    SORT_BY_LEXICOGRAPHIC_NAMESPACE_ASC = 12,
    SORT_BY_LEXICOGRAPHIC_NAMESPACE_DESC = 13,
    SORT_BY_INCIDENCE_NAMESPACE_ASC = 14,
    SORT_BY_INCIDENCE_NAMESPACE_DESC = 15,
    SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_ASC = 16,
    SORT_BY_LEXICOGRAPHIC_IGNORE_NAMESPACE_DESC = 17,
};

enum FileSortType : int {
    SORT_FILES_BY_FILESIZE = 0,
    SORT_FILES_BY_DURATION = 1,
    SORT_FILES_BY_IMPORT_TIME = 2,
    SORT_FILES_BY_MIME = 3,
    SORT_FILES_BY_RANDOM = 4,
    SORT_FILES_BY_WIDTH = 5,
    SORT_FILES_BY_HEIGHT = 6,
    SORT_FILES_BY_RATIO = 7,
    SORT_FILES_BY_NUM_PIXELS = 8,
    SORT_FILES_BY_NUM_TAGS = 9,
    SORT_FILES_BY_MEDIA_VIEWS = 10,
    SORT_FILES_BY_MEDIA_VIEWTIME = 11,
    SORT_FILES_BY_APPROX_BITRATE = 12,
    SORT_FILES_BY_HAS_AUDIO = 13,
    SORT_FILES_BY_FILE_MODIFIED_TIMESTAMP = 14,
};

// In the order in which menus offer them.
inline constexpr std::array SORT_CHOICES = {SORT_FILES_BY_FILESIZE,       SORT_FILES_BY_DURATION,
                                            SORT_FILES_BY_IMPORT_TIME,    SORT_FILES_BY_FILE_MODIFIED_TIMESTAMP,
                                            SORT_FILES_BY_MIME,           SORT_FILES_BY_RANDOM,
                                            SORT_FILES_BY_WIDTH,          SORT_FILES_BY_HEIGHT,
                                            SORT_FILES_BY_RATIO,          SORT_FILES_BY_NUM_PIXELS,
                                            SORT_FILES_BY_NUM_TAGS,       SORT_FILES_BY_MEDIA_VIEWS,
                                            SORT_FILES_BY_MEDIA_VIEWTIME, SORT_FILES_BY_APPROX_BITRATE,
                                            SORT_FILES_BY_HAS_AUDIO};

enum SortOrder : int {
    SORT_ASC = 0,
    SORT_DESC = 1,
};

}  // namespace tarvel::client
