#pragma once

#include "client/downloader/parsing/ContentParser.h"
#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class EditFormulaPanel;
class GUIContext;
class TestPanel;
class TextCtrl;

// Edits a content parser beside a test box. The caller says which content types may be chosen, and in which order.
class EditContentParserPanel : public EditPanel<ContentParser> {
public:
    EditContentParserPanel(wxWindow* parent, GUIContext& context, const ContentParser& parser, TestContext test_context,
                           const std::vector<ContentType>& permitted_types);

    ContentParser GetValue() override;
    TestContext GetTestContext() const;

private:
    // The controls for the additional information of one content type.
    struct TypePage {
        wxWindow* window;
        std::function<AdditionalInfo()> get_value;
    };

    wxWindow* MakeTypeBox(wxWindow* parent, const ContentParser& parser,
                          const std::vector<ContentType>& permitted_types);
    void ShowChosenType();

    TextCtrl* name_;
    BetterChoice<ContentType>* type_;
    std::map<ContentType, TypePage> type_pages_;
    BetterChoice<ContentParserSortType>* sort_type_;
    BetterChoice<bool>* sort_ascending_;
    EditFormulaPanel* formula_;
    TestPanel* test_panel_;
};

}  // namespace tarvel::client
