#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/lists/ListLayouts.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/runtime/system/Launching.h"

namespace tarvel::client {
namespace {

struct LaunchRow {
    Mime mime;
    std::optional<std::string> launch_path;  // nullopt: the desktop's own program
};

std::optional<std::string> NullIfEmpty(std::string text) {
    return text.empty() ? std::nullopt : std::optional(std::move(text));
}

ListRow GetLaunchRow(const LaunchRow& row) {
    return {mime_string_lookup[row.mime], row.launch_path.value_or(fmt::format("default: {}", GetDefaultLaunchPath()))};
}

std::optional<LaunchRow> EditLaunchPath(wxWindow* parent, const LaunchRow& row) {
    const std::string suggestion = row.launch_path.value_or(R"(program "%path%")");
    const auto answer =
        EnterText(parent,
                  fmt::format("Enter the new launch path for {}\n\nTarvel will insert the file's full path wherever "
                              "you put %path%, even multiple times!\n\nSet as blank to reset to default.",
                              mime_string_lookup[row.mime]),
                  {.default_text = suggestion, .allow_blank = true});
    if (!answer) return std::nullopt;
    return *answer == suggestion ? row : LaunchRow{row.mime, NullIfEmpty(*answer)};
}

}  // namespace

void FillExternalProgramsPage(OptionGroup page) {
    OptionGroup box = page.GrowingBox("'open externally' launch paths");
    box.Note(
        "Opening a file in the web browser, as the share menu does, is unreliable with the defaults of the operating "
        "system, and some systems drop #anchors. It helps to name your browser here, with %path% where the address "
        "goes: for example, firefox \"%path%\". The launch paths below use the same placeholder.");

    auto* browser = new TextCtrl(box.window(), box.options().GetNoneableString("web_browser_path").value_or(""));
    box.Add(WrapInText(browser, box.window(), "Manual web browser launch path: "));

    auto* panel = new BetterListCtrlPanel(box.window());
    auto* list = panel->MakeList<LaunchRow, &LaunchRow::mime>(list_layout::mime_launch, GetLaunchRow);
    std::vector<LaunchRow> rows;
    for (Mime mime : SEARCHABLE_MIMES) rows.push_back({mime, box.options().GetMimeLaunch(mime)});
    list->SetData(rows);
    panel->AddEditButton(
        [list] { list->EditSelected([list](const LaunchRow& row) { return EditLaunchPath(list, row); }); });
    box.Add(Grow(panel));

    box.OnCommit([browser, list](ClientOptions& options) {
        options.SetNoneableString("web_browser_path", NullIfEmpty(browser->GetText()));
        for (const LaunchRow& row : list->GetData()) options.SetMimeLaunch(row.mime, row.launch_path);
    });
}

}  // namespace tarvel::client
