#include "client/gui/editors/importing/EditSimpleDownloaderFormulae.h"

#include "client/core/options/ClientOptions.h"
#include "client/downloader/domains/DefaultDefinitions.h"
#include "client/downloader/parsing/SimpleDownloaderParsingFormula.h"
#include "client/gui/editors/parsers/EditFormulaPanel.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/serialisation/SerialisableList.h"

namespace tarvel::client {

namespace {

using FormulaPtr = std::shared_ptr<SimpleDownloaderParsingFormula>;

std::optional<FormulaPtr> EditFormula(wxWindow* parent, GUIContext& context,
                                      const SimpleDownloaderParsingFormula& old) {
    const auto name = EnterText(parent, "edit name", {.default_text = old.GetName()});
    if (!name) return std::nullopt;
    const auto formula =
        EditInDialog<EditFormulaPanel>(parent, "edit formula", context, old.GetFormula(), [] { return TestContext(); });
    if (!formula) return std::nullopt;
    return std::make_shared<SimpleDownloaderParsingFormula>(*name, *formula);
}

}  // namespace

void EditSimpleDownloaderFormulae(wxWindow* parent, GUIContext& context) {
    DialogEdit dialog(parent, "edit simple downloader formulae");
    auto* panel = new EditSingleCtrlPanel<std::vector<FormulaPtr>>(&dialog);
    auto* list = new AddEditDeleteListBoxUniqueNamedObjects<FormulaPtr>(
        panel, 20, [](const FormulaPtr& formula) { return formula->GetName(); },
        [&] { return EditFormula(panel, context, SimpleDownloaderParsingFormula()); },
        [&](const FormulaPtr& formula) { return EditFormula(panel, context, *formula); });
    list->AddSeparator();
    list->AddImportExportButtons<SimpleDownloaderParsingFormula>();
    list->AddSeparator();
    list->AddDefaultsButton(GetDefaultSimpleDownloaderFormulae);
    list->AddDatas(context.options().GetSimpleDownloaderFormulae()->As<SimpleDownloaderParsingFormula>());
    panel->SetControl(list);

    if (const auto formulae = dialog.Edit(panel)) {
        context.options().SetSimpleDownloaderFormulae(std::make_shared<SerialisableList>(*formulae));
        context.SaveClientOptions();
    }
}

}  // namespace tarvel::client
