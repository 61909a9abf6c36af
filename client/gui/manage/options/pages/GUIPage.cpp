#include "client/gui/manage/options/editors/EditFrameLocationPanel.h"
#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"

namespace tarvel::client {
namespace {

struct FrameRow {
    size_t index;  // into FrameName::All()
    FrameLocation location;

    FrameName GetName() const { return FrameName::All()[index]; }
};

// clang-format off
constexpr ListLayout FRAME_LOCATIONS_LAYOUT{"frame_locations", 6, 10,
    {{{"name", 26}, {"remember size", 13}, {"remember position", 16}, {"last size", 11}, {"last position", 12},
      {"default gravity", 13}, {"default position", 14}, {"maximised", 10}, {"fullscreen", STRETCH}}}};
// clang-format on

ListRow GetFrameRow(const FrameRow& row) {
    const auto flag = [](bool value) { return value ? "true" : "false"; };
    const auto pair = [](const auto& value) { return fmt::format("({}, {})", value.first, value.second); };
    const FrameLocation& location = row.location;
    return {std::string(row.GetName().GetText()),
            flag(location.remember_size),
            flag(location.remember_position),
            location.last_size ? pair(*location.last_size) : "none",
            location.last_position ? pair(*location.last_position) : "none",
            pair(location.default_gravity),
            location.default_position == FramePosition::CENTER ? "center" : "topleft",
            flag(location.maximised),
            flag(location.fullscreen)};
}

void AddFrameLocations(OptionGroup box) {
    box.Note(
        "Here you can override the current and default values for many frame and dialog sizing and positioning "
        "variables.\nThis is an advanced control. If you aren't confident of what you are doing here, come back later!",
        860);

    auto* panel = new BetterListCtrlPanel(box.window());
    auto* list = panel->MakeList<FrameRow, &FrameRow::index>(FRAME_LOCATIONS_LAYOUT, GetFrameRow);
    list->SetMinSize({ConvertTextToPixelWidth(list, 60), 200});  // it has more columns than fit
    std::vector<FrameRow> rows;
    for (const auto& [name, location] : box.options().GetFrameLocations()) rows.push_back({name.GetIndex(), location});
    list->SetData(rows);
    panel->AddEditButton([list] {
        list->EditSelected([list](const FrameRow& row) {
            const auto edited = EditInDialog<EditFrameLocationPanel>(list, "set frame location information",
                                                                     row.GetName().GetText(), row.location);
            return FrameRow{row.index, edited.value_or(row.location)};
        });
    });
    box.Add(Grow(panel));

    box.OnCommit([list](ClientOptions& options) {
        for (const FrameRow& row : list->GetData()) options.SetFrameLocation(row.GetName(), row.location);
    });
}

}  // namespace

void FillGUIPage(OptionGroup page) {
    page.Rows({
        {"Main gui title: ", page.Text("main_gui_title")},
        {"Confirm client exit: ", page.Tick(&LegacyOptions::confirm_client_exit)},
        {R"(Prefer ISO time ("2018-03-01 12:40:23") to "5 days ago": )",
         WithToolTip(page.Tick("always_show_iso_time"), R"(Without this, most timestamps read like "5 days ago".)")},
        {"Always embed autocomplete dropdown results window: ",
         WithToolTip(page.Tick(&LegacyOptions::always_embed_autocompletes),
                     "This has no effect on Linux and macOS, where the results are always embedded.")},
        {"Hide the preview window: ", page.Tick(&LegacyOptions::hide_preview)},
        {"Approximate max width of popup messages (in characters): ",
         page.Spin("popup_message_character_width", 16, 256)},
        {"BUGFIX: Force this width as the minimum width for all popup messages: ",
         page.Tick("popup_message_force_min_width")},
        {"BUGFIX: Discord file drag-and-drop fix (works for <=25, <200MB file DnDs): ",
         WithToolTip(page.Tick("discord_dnd_fix"),
                     "This makes small file drags lag a little, in exchange for support of that chat program.")},
        {"EXPERIMENTAL BUGFIX: Secret discord file drag-and-drop fix: ",
         WithToolTip(page.Tick("secret_discord_dnd_fix"),
                     "This avoids the lag, but the drop may become a move rather than a copy. It only works while you "
                     "hold the Alt key.")},
        {"BUGFIX: Always show media viewer hover windows: ",
         WithToolTip(page.Tick("always_show_hover_windows"),
                     "Use this if your window manager does not show the hover windows when the mouse is over them.")},
        {"BUGFIX: Hide the popup message manager when the main gui is minimised: ",
         WithToolTip(page.Tick("hide_message_manager_on_gui_iconise"),
                     "Use this if the popup messages stay on the screen when you minimise the main window.")},
        {"BUGFIX: Hide the popup message manager when the main gui loses focus: ",
         WithToolTip(page.Tick("hide_message_manager_on_gui_deactive"),
                     "Use this if the popup messages stay on top when you switch to another program.")},
    });
    AddFrameLocations(page.GrowingBox("frame locations"));
}

}  // namespace tarvel::client
