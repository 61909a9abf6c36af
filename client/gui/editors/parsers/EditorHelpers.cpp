#include "client/gui/editors/parsers/EditorHelpers.h"

#include <fmt/format.h>
#include <wx/dcscreen.h>
#include <wx/settings.h>

#include "client/core/options/ClientPaths.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/model/Constants.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

LayoutItem HelpPageRow(wxWindow* parent, std::string_view topic, std::string_view subject, std::string page) {
    const MenuItem open = MenuItem::Normal(
        fmt::format("open the {} help", topic), fmt::format("Open the help page for {} in your web browser.", subject),
        [page = std::move(page)] {
            LaunchPathInWebBrowser(GetInstallation().help_dir / page, GUIContext::Current().options());
        });
    return HelpButtonRow(new MenuBitmapButton(parent, GlobalBMPs::help, {open}));
}

wxSize FitToDisplay(wxSize columns_and_rows) {
    wxScreenDC screen;
    screen.SetFont(wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT));
    const int columns = wxGetDisplaySize().x / screen.GetCharWidth();
    const int rows = wxGetDisplaySize().y / screen.GetCharHeight();
    if (columns < 210) columns_and_rows.x = columns_and_rows.x * columns / 255;
    if (rows < 58) columns_and_rows.y = columns_and_rows.y * rows / 75;
    return columns_and_rows;
}

ListLayout FitListToDisplay(ListLayout layout) {
    const wxSize size = FitToDisplay({layout.stretch_width, layout.rows});
    layout.stretch_width = size.x;
    layout.rows = std::min(layout.rows, std::max(size.y, 6));
    for (ListColumn& column : layout.columns) {
        if (column.width > 24) column.width = FitToDisplay({column.width, 0}).x;
    }
    return layout;
}

SpinCtrl* NewSpinCtrlFor(wxWindow* parent, int64_t min, int64_t max, int64_t value) {
    return new SpinCtrl(parent, std::min(min, value), std::max(max, value), value);
}

std::string JoinSorted(std::vector<std::string> texts, std::string_view separator) {
    std::ranges::sort(texts);
    return JoinTexts(texts, separator);
}

}  // namespace tarvel::client
