#include "client/gui/editors/parsers/EditContentParsersPanel.h"

#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/gui/editors/parsers/EditContentParserPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

EditContentParsersPanel::EditContentParsersPanel(wxWindow* parent, GUIContext& context,
                                                 TestContextCallable get_test_context,
                                                 std::vector<ContentType> permitted_types)
    : StaticBox(parent, "content parsers"),
      context_(context),
      get_test_context_(std::move(get_test_context)),
      permitted_types_(std::move(permitted_types)) {
    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<ParserPtr>(list_layout::content_parsers, [](const ParserPtr& parser) {
        return ListRow{parser->GetName(), ConvertParsableContentToPrettyString(parser->GetParsableContent(), true)};
    });
    list_->UseSimpleDelete();

    panel->AddButton("add", [this] { Add(); });
    panel->AddEditButton([this] {
        list_->EditSelected([this](const ParserPtr& parser) -> ParserPtr {
            auto edited = RunEditor(*parser, get_test_context_());
            return edited ? CopyUnderFreeName(std::move(*edited), parser) : nullptr;
        });
    });
    panel->AddDeleteButton();
    panel->AddSeparator();
    panel->AddImportExportButtons<ContentParser>(
        [this](const ParserPtr& parser) { list_->AddData(CopyUnderFreeName(*parser)); });
    StaticBox::Add(Grow(panel));
}

void EditContentParsersPanel::AddDatas(const std::vector<ContentParser>& parsers) {
    const std::vector<ParserPtr> added = ToPointers(parsers);
    initial_.insert(initial_.end(), added.begin(), added.end());
    list_->AddDatas(added);
    list_->Sort();
}

std::vector<ContentParser> EditContentParsersPanel::GetData() const {
    return ToValues(KeepOrderIfUnchanged(initial_, list_->GetData()));
}

std::optional<ContentParser> EditContentParsersPanel::RunEditor(const ContentParser& parser, TestContext test_context) {
    return EditInDialog<EditContentParserPanel>(this, NestedTitle("edit content parser"), context_, parser,
                                                std::move(test_context), permitted_types_);
}

EditContentParsersPanel::ParserPtr EditContentParsersPanel::CopyUnderFreeName(ContentParser parser,
                                                                              const ParserPtr& replaced) const {
    parser.SetName(GetNonDupeName(parser.GetName(), list_->GetNames(replaced)));
    return std::make_shared<const ContentParser>(std::move(parser));
}

void EditContentParsersPanel::Add() {
    TestContext test_context = get_test_context_();
    const ParseFormulaPtr formula =
        LooksLikeJSON(test_context.data) ? std::make_shared<const ParseFormulaJSON>() : MakeDefaultParseFormula();
    if (auto edited = RunEditor(ContentParser("new content parser", TagContent{}, formula), std::move(test_context))) {
        list_->AddData(CopyUnderFreeName(std::move(*edited)));
        list_->Sort();
    }
}

}  // namespace tarvel::client
