#include "client/controller/sessions/GUISession.h"
#include "client/gui/manage/options/pages/Pages.h"

namespace tarvel::client {
namespace {

wxWindow* MakeSessionChoice(OptionGroup page) {
    const std::string stored = page.legacy().default_gui_session;
    auto* choice = page.Choice(&LegacyOptions::default_gui_session, {{stored, stored}});
    page.ReadStoredNames(SERIALISABLE_TYPE_GUI_SESSION, [choice, stored](const std::set<std::string>& names) {
        choice->SetChoices({{BLANK_SESSION_NAME, BLANK_SESSION_NAME}});
        if (!names.contains("last session")) choice->Append("last session", "last session");
        for (const std::string& name : names) choice->Append(name, name);
        choice->SetValue(stored);
    });
    return choice;
}

}  // namespace

void FillGUIPagesPage(OptionGroup page) {
    const auto places = ToChoices<int64_t>(new_page_goes_string_lookup);
    const auto counts = ToChoices<int64_t>(
        page_file_count_display_string_lookup,
        {PAGE_FILE_COUNT_DISPLAY_ALL, PAGE_FILE_COUNT_DISPLAY_ONLY_IMPORTERS, PAGE_FILE_COUNT_DISPLAY_NONE});
    page.Rows({
        {"Default session on startup: ", MakeSessionChoice(page)},
        {"If 'last session' above, autosave it how often (minutes)?",
         page.Spin("last_session_save_period_minutes", 1, 1440)},
        {"If 'last session' above, only autosave during idle time?",
         WithToolTip(
             page.Tick("only_save_last_session_during_idle"),
             "This is for very large sessions (200,000+ files or import items) in a client that is always on.")},
        {"Number of session backups to keep: ", WithToolTip(page.Spin("number_of_gui_session_backups", 1, 32),
                                                            "The client keeps rolling backups of your sessions.")},
        {"By default, put new page tabs on (requires restart): ", page.Choice("default_new_page_goes", places)},
        {"When switching to a page, focus its input field (if any): ", page.Tick("set_search_focus_on_page_change")},
        {"Line notebook tabs down the left: ", page.Tick("notebook_tabs_on_left")},
        {"Max characters to display in a page name: ", page.Spin("max_page_name_chars", 1, 256)},
        {"Show page file count after its name: ", page.Choice("page_file_count_display", counts)},
        {"Show import page x/y progress after its name: ", page.Tick("import_page_progress_display")},
        {"Warn at this many total pages: ", page.Spin("total_pages_warning", 5, 200)},
        {"Reverse page tab shift-drag behaviour: ",
         WithToolTip(page.Tick("reverse_page_shift_drag_behaviour"),
                     "With this, the client does not follow a dropped tab unless you hold shift.")},
    });
}

}  // namespace tarvel::client
