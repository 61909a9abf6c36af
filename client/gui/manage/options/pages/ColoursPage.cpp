#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/controls/ColourControls.h"

namespace tarvel::client {
namespace {

void FillColourSetTab(OptionGroup tab, const std::string& colour_set) {
    const auto pickers = [&](std::initializer_list<ColourSlot> slots) {
        wxBoxSizer* row = Row();
        for (ColourSlot slot : slots) {
            auto* picker = new BetterColourControl(tab.window(), tab.options().GetColour(slot, colour_set));
            tab.Bind(picker,
                     [=](ClientOptions& options, Colour colour) { options.SetColour(slot, colour_set, colour); });
            AddToSizer(row, picker);
        }
        return row;
    };
    tab.Rows({
        {"thumbnail background (local: normal/selected, remote: normal/selected): ",
         pickers({COLOUR_THUMB_BACKGROUND, COLOUR_THUMB_BACKGROUND_SELECTED, COLOUR_THUMB_BACKGROUND_REMOTE,
                  COLOUR_THUMB_BACKGROUND_REMOTE_SELECTED})},
        {"thumbnail border (local: normal/selected, remote: normal/selected): ",
         pickers({COLOUR_THUMB_BORDER, COLOUR_THUMB_BORDER_SELECTED, COLOUR_THUMB_BORDER_REMOTE,
                  COLOUR_THUMB_BORDER_REMOTE_SELECTED})},
        {"thumbnail grid background: ", pickers({COLOUR_THUMBGRID_BACKGROUND})},
        {"autocomplete background: ", pickers({COLOUR_AUTOCOMPLETE_BACKGROUND})},
        {"media viewer background: ", pickers({COLOUR_MEDIA_BACKGROUND})},
        {"media viewer text: ", pickers({COLOUR_MEDIA_TEXT})},
        {"tags box background: ", pickers({COLOUR_TAGS_BOX})},
    });
}

}  // namespace

void FillColoursPage(OptionGroup page) {
    const Choices<std::string> colour_sets = {{"default", "default"}, {"darkmode", "darkmode"}};
    OptionGroup box = page.Box("coloursets");

    auto* current =
        new BetterChoice<std::string>(box.window(), colour_sets, box.options().GetString("current_colourset"));
    box.Bind(current, [](ClientOptions& options, auto name) { options.SetString("current_colourset", name); });
    box.Rows({{"current colourset: ", current}});

    auto* notebook = new BetterNotebook(box.window());
    for (const auto& set : colour_sets)
        box.AddTab(notebook, set.first, [&set](OptionGroup tab) { FillColourSetTab(tab, set.second); });
    box.Add(notebook);
}

}  // namespace tarvel::client
