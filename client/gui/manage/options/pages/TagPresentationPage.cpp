#include <random>

#include <wx/colordlg.h>

#include "client/gui/manage/options/editors/EditTagSummaryGeneratorPanel.h"
#include "client/gui/manage/options/pages/Pages.h"
#include "client/gui/widgets/tags/ListBoxTagsColourOptions.h"
#include "client/gui/widgets/windows/UnenteredText.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {
namespace {

wxWindow* MakeSummaryButton(OptionGroup page, TagSummaryGeneratorName name) {
    return page.Bind(new TagSummaryGeneratorButton(page.window(), *page.options().GetTagSummaryGenerator(name)),
                     [name](ClientOptions& options, const TagSummaryGenerator& generator) {
                         options.SetTagSummaryGenerator(name, std::make_shared<TagSummaryGenerator>(generator));
                     });
}

Colour GetRandomColour() {
    std::random_device random;
    std::uniform_int_distribution part(0, 255);
    return {part(random), part(random), part(random)};
}

void EditSelectedColours(ListBoxTagsColourOptions* list) {
    const auto alive = GetWindowToken(list);
    for (const auto& [tag_namespace, rgb] : list->GetSelectedNamespaceColours()) {
        wxColourData data;
        data.SetChooseFull(true);
        data.SetColour(ToWx(Colour{std::get<0>(rgb), std::get<1>(rgb), std::get<2>(rgb)}));
        wxColourDialog dialog(list, &data);
        if (dialog.ShowModal() == wxID_OK && !alive.expired())
            list->SetNamespaceColour(tag_namespace, FromWx(dialog.GetColourData().GetColour()));
        if (alive.expired()) return;
    }
}

void AddNamespaceColours(OptionGroup box) {
    auto* list = new ListBoxTagsColourOptions(box.window(), box.context(), box.legacy().namespace_colours);
    auto* input = new TextCtrl(box.window());
    input->SetHint("new namespace");
    input->OnEnter([=] {
        const std::string tag_namespace = ToLower(Trim(input->GetText()));
        if (!tag_namespace.empty()) list->SetNamespaceColour(tag_namespace, GetRandomColour());
        input->SetText("");
    });
    MarkAsEntryBox(input);
    box.Add(Grow(list));
    box.Add(Row({Grow(input), new BetterButton(box.window(), "edit selected", [list] { EditSelectedColours(list); })}));
    box.OnCommit([list](LegacyOptions& legacy) { legacy.namespace_colours = list->GetNamespaceColours(); });
}

}  // namespace

void FillTagPresentationPage(OptionGroup page) {
    page.Rows({
        {"On thumbnail top:", MakeSummaryButton(page, "thumbnail_top")},
        {"On thumbnail bottom-right:", MakeSummaryButton(page, "thumbnail_bottom_right")},
        {"On media viewer top:", MakeSummaryButton(page, "media_viewer_top")},
    });

    OptionGroup rendering = page.Box("namespace rendering");
    rendering.Note(
        "Namespaced tags are stored and directly edited in tarvel as \"namespace:subtag\", but most presentation "
        "windows can display them differently.");
    rendering.Rows({
        {"Show namespaces: ", rendering.Tick("show_namespaces")},
        {"If shown, namespace connecting string: ", rendering.Text("namespace_connector")},
    });

    AddNamespaceColours(page.GrowingBox("namespace colours"));
}

}  // namespace tarvel::client
