#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {

void FillFileViewingStatisticsPage(OptionGroup page) {
    const Choices<int64_t> displays = {
        {"do not show", FILE_VIEWING_STATS_MENU_DISPLAY_NONE},
        {"show media", FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_ONLY},
        {"show media, and put preview in a submenu", FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_IN_SUBMENU},
        {"show media and preview in two lines", FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_STACKED},
        {"show media and preview combined", FILE_VIEWING_STATS_MENU_DISPLAY_MEDIA_AND_PREVIEW_SUMMED},
    };
    page.Rows({
        {"Enable file viewing statistics tracking?:", page.Tick("file_viewing_statistics_active")},
        {"Enable file viewing statistics tracking on the duplicate filter?:",
         page.Tick("file_viewing_statistics_active_on_dupe_filter")},
        {"Min time to view on media viewer to count as a view (seconds):",
         page.NoneableSpin("file_viewing_statistics_media_min_time", {})},
        {"Cap any view on the media viewer to this maximum time (seconds):",
         page.NoneableSpin("file_viewing_statistics_media_max_time", {})},
        {"Min time to view on preview viewer to count as a view (seconds):",
         page.NoneableSpin("file_viewing_statistics_preview_min_time", {})},
        {"Cap any view on the preview viewer to this maximum time (seconds):",
         page.NoneableSpin("file_viewing_statistics_preview_max_time", {})},
        {"Show media/preview viewing stats on media right-click menus?:",
         page.Choice("file_viewing_stats_menu_display", displays)},
    });
}

}  // namespace tarvel::client
