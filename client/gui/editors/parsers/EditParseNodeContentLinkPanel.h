#pragma once

#include "client/downloader/network/ParseNodeContentLink.h"
#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/editors/parsers/ExampleFetcher.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class EditFormulaPanel;
class EditNodes;
class ExampleDataBox;
class TextCtrl;

// Edits a link node of a file lookup script, and tries it out on an example page.
class EditParseNodeContentLinkPanel : public EditPanel<std::shared_ptr<const ParseNodeContentLink>> {
public:
    // An empty referral URL is replaced by a placeholder.
    EditParseNodeContentLinkPanel(wxWindow* parent, GUIContext& context, const ParseNodeContentLink& node,
                                  std::string referral_url = {}, std::string example_data = {});

    std::shared_ptr<const ParseNodeContentLink> GetValue() override;
    std::string GetExampleData() const;
    const std::string& GetExampleURL() const { return first_url_; }
    TestContext GetTestContext() const { return {{}, GetExampleData()}; }

private:
    wxWindow* MakeEditPage(wxWindow* parent, GUIContext& context, const ParseNodeContentLink& node);
    wxWindow* MakeTestPage(wxWindow* parent, std::string example_data);
    void TestParse();
    void FetchFirstResult();

    const std::string referral_url_;
    std::string first_url_;  // that a test found

    TextCtrl* name_;
    EditFormulaPanel* formula_;
    EditNodes* children_;
    ExampleDataBox* example_data_;
    wxWindow* parse_button_;
    TextCtrl* results_;
    wxWindow* fetch_button_;
    TextCtrl* fetch_status_;
    ExampleFetcher fetcher_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
