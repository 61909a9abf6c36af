#pragma once

#include "client/downloader/parsing/PageParser.h"
#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/editors/parsers/ExampleFetcher.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/lists/EditableListBoxes.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class EditContentParsersPanel;
class EditFormulaPanel;
class StringConverterButton;
class TestPanel;
class TextCtrl;

// Edits a page parser beside a test box, and keeps its key. Given a separation formula, it edits a subsidiary page
// parser and that formula.
class EditPageParserPanel : public EditPanel<PageParserPtr> {
public:
    // Without a test context it begins with the parser's example parsing context and no data.
    EditPageParserPanel(wxWindow* parent, GUIContext& context, const PageParser& parser,
                        const ParseFormulaPtr& formula = nullptr,
                        std::optional<TestContext> test_context = std::nullopt);

    PageParserPtr GetValue() override;
    ParseFormulaPtr GetFormula() const;  // null unless the parser is subsidiary
    TestContext GetTestContext() const;

private:
    using SubParserPtr = std::shared_ptr<const SubPageParser>;

    wxWindow* MakeMainPage(wxWindow* parent, const PageParser& parser);
    wxWindow* MakeSubParsersPage(wxWindow* parent);
    wxWindow* MakeFetchBox(wxWindow* parent, const PageParser& parser);
    wxWindow* MakeTestBox(const PageParser& parser, TestContext test_context);
    SubParserPtr EditSubParser(const SubPageParser& sub_parser);  // null on cancel

    GUIContext& context_;
    const Bytes parser_key_;
    const std::vector<SubParserPtr> initial_sub_parsers_;

    EditFormulaPanel* formula_ = nullptr;
    TextCtrl* name_;
    StringConverterButton* converter_;
    AddEditDeleteListBox<std::string>* example_urls_;
    BetterListCtrl<SubParserPtr>* sub_parsers_;
    EditContentParsersPanel* content_parsers_;
    TestPanel* test_panel_;
    ExampleFetcher fetcher_;
};

}  // namespace tarvel::client
