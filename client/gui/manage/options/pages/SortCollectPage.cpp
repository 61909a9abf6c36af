#include <wx/listbox.h>

#include "client/downloader/domains/URLTools.h"
#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/inputs/CheckboxCollect.h"
#include "client/gui/widgets/inputs/ChoiceSort.h"
#include "client/gui/widgets/toolkit/RowActivation.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {
namespace {

using SetSort = void (ClientOptions::*)(std::shared_ptr<const MediaSort>);

// `substitute` is shown when the stored sort is no longer offered.
wxWindow* MakeSortControl(OptionGroup page, const MediaSort& sort, FileSortType substitute, SetSort set) {
    auto* choice = new ChoiceSort(page.window(), page.context());
    choice->SetSort(sort);
    if (choice->GetSort().GetType() != sort.GetType()) choice->SetSort(MediaSort(substitute));
    page.OnCommit([=](ClientOptions& options) { (options.*set)(std::make_shared<MediaSort>(choice->GetSort())); });
    return choice;
}

wxWindow* MakeCollectControl(OptionGroup page) {
    return page.Bind(new CheckboxCollect(page.window(), page.context()),
                     [](ClientOptions& options, const MediaCollect& collect) {
                         options.SetDefaultCollect(std::make_shared<MediaCollect>(collect));
                     });
}

void AddNamespaceSorts(OptionGroup page) {
    page.Note(
        "You can manage new namespace sorting schemes here.\n"
        "The client will sort media by comparing their namespaces, moving from left to right until an inequality is "
        "found.\n"
        "Any changes will be shown in the sort-by dropdowns of any new pages you open.",
        860);

    // The schemes are kept beside the rows, because a stored namespace may contain a hyphen.
    const auto schemes = std::make_shared<std::vector<LegacyOptions::NamespaceSort>>();
    auto* list = WithToolTip(new wxListBox(page.window(), wxID_ANY), "Double-click a scheme to remove it.");
    const auto append = [=](const std::vector<std::string>& namespaces) {
        schemes->emplace_back("namespaces", namespaces);
        list->Append(ToWx(JoinTexts(namespaces, "-")));
    };
    for (const auto& [kind, namespaces] : page.legacy().sort_by) append(namespaces);
    RemoveRowOnActivation(list, [=] {
        const int row = list->GetSelection();
        if (row == wxNOT_FOUND) return;
        schemes->erase(schemes->begin() + row);
        list->Delete(static_cast<unsigned>(row));
    });

    auto* input = new TextCtrl(page.window());
    input->SetHint("series-title-page");
    input->OnEnter([=] {
        const std::string text = input->GetText();
        std::vector<std::string> namespaces;
        for (std::string_view part : SplitAt(text, '-')) namespaces.push_back(ToLower(Trim(part)));
        if (!text.empty()) append(namespaces);
        input->SetText("");
    });
    MarkAsEntryBox(input);

    page.Add(Grow(list));
    page.Add(input);
    page.OnCommit([schemes](LegacyOptions& legacy) { legacy.sort_by = *schemes; });
}

}  // namespace

void FillSortCollectPage(OptionGroup page) {
    const ClientOptions& options = page.options();
    page.Rows({
        {"Default sort: ",
         MakeSortControl(page, *options.GetDefaultSort(), SORT_FILES_BY_FILESIZE, &ClientOptions::SetDefaultSort)},
        {"Secondary sort (when primary gives two equal values): ",
         MakeSortControl(page, *options.GetFallbackSort(), SORT_FILES_BY_IMPORT_TIME, &ClientOptions::SetFallbackSort)},
        {"Update default sort every time a new sort is manually chosen: ", page.Tick("save_page_sort_on_change")},
        {"Default collect: ", MakeCollectControl(page)},
    });
    page.Add(Gap());
    AddNamespaceSorts(page);
}

}  // namespace tarvel::client
