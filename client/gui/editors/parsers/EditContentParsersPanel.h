#pragma once

#include "client/downloader/parsing/ContentParser.h"
#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/widgets/controls/Containers.h"
#include "client/gui/widgets/lists/BetterListCtrl.h"

namespace tarvel::client {

class GUIContext;

// The box in which the editors of page parsers and login steps list their content parsers. GUI thread only.
class EditContentParsersPanel : public StaticBox {
public:
    EditContentParsersPanel(wxWindow* parent, GUIContext& context, TestContextCallable get_test_context,
                            std::vector<ContentType> permitted_types);

    void AddDatas(const std::vector<ContentParser>& parsers);
    // In the order in which AddDatas got them while the user has changed nothing, else in list order.
    std::vector<ContentParser> GetData() const;

private:
    using ParserPtr = std::shared_ptr<const ContentParser>;

    std::optional<ContentParser> RunEditor(const ContentParser& parser, TestContext test_context);
    ParserPtr CopyUnderFreeName(ContentParser parser, const ParserPtr& replaced = nullptr) const;
    void Add();

    GUIContext& context_;
    const TestContextCallable get_test_context_;
    const std::vector<ContentType> permitted_types_;
    std::vector<ParserPtr> initial_;
    BetterListCtrl<ParserPtr>* list_;
};

}  // namespace tarvel::client
