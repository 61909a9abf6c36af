#include "client/gui/editors/parsers/EditParseNodeContentLinkPanel.h"

#include "client/gui/editors/parsers/EditFormulaPanel.h"
#include "client/gui/editors/parsers/EditNodes.h"
#include "client/gui/editors/parsers/LookupEditorParts.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/ScopeExit.h"

namespace tarvel::client {

EditParseNodeContentLinkPanel::EditParseNodeContentLinkPanel(wxWindow* parent, GUIContext& context,
                                                             const ParseNodeContentLink& node, std::string referral_url,
                                                             std::string example_data)
    : EditPanel(parent),
      referral_url_(referral_url.empty() ? "https://example.com/test/query" : std::move(referral_url)),
      fetcher_(this, context) {
    auto* notebook = new BetterNotebook(this);
    notebook->AppendPage(MakeEditPage(notebook, context, node), "edit", true);
    notebook->AppendPage(MakeTestPage(notebook, std::move(example_data)), "test");
    notebook->AppendPage(
        MakeInfoPage(notebook,
                     "This node finds URLs in the data that it is given, requests each of them, and "
                     "gives the results to its children.\n\n"
                     "Relative URLs are joined to the referral URL that the node gets from its parent."),
        "info");
    SetSizer(Column({Grow(notebook)}));
    SetFocusLater(name_);
}

wxWindow* EditParseNodeContentLinkPanel::MakeEditPage(wxWindow* parent, GUIContext& context,
                                                      const ParseNodeContentLink& node) {
    const auto& [name, formula, children] = node.ToTuple();

    auto* page = new wxPanel(parent);
    name_ = new TextCtrl(page, name);
    formula_ = new EditFormulaPanel(page, context, formula, [this] { return GetTestContext(); });

    auto* children_box = new StaticBox(page, "content parsing children");
    children_ = new EditNodes(
        children_box, context, children, [this] { return GetExampleURL(); }, [this] { return GetExampleData(); });
    children_box->Add(Grow(children_));

    page->SetSizer(
        Column({WrapInGrid(page, {{"name or description (optional): ", name_}}), Grow(formula_), Grow(children_box)}));
    return page;
}

wxWindow* EditParseNodeContentLinkPanel::MakeTestPage(wxWindow* parent, std::string example_data) {
    auto* page = new wxPanel(parent);
    example_data_ = new ExampleDataBox(page, std::move(example_data));
    parse_button_ = new BetterButton(page, "test parse", [this] { TestParse(); });
    results_ = NewResultsBox(page);
    fetch_button_ = new BetterButton(page, "try fetching the first result", [this] { FetchFirstResult(); });
    fetch_button_->Disable();
    fetch_status_ = new SaneMultilineTextCtrl(page, "", wxTE_READONLY, {40, 3});

    page->SetSizer(Column({Grow(example_data_), parse_button_, Grow(results_), fetch_button_, fetch_status_}));
    return page;
}

void EditParseNodeContentLinkPanel::TestParse() {
    tasks_.Run(
        "test link node",
        [node = GetValue(), data = GetExampleData(), referral_url = referral_url_] {
            const JobKeyPtr job_key = MakeLookupTestJobKey();
            const ScopeExit finish([&] { job_key->Finish(); });
            return node->ParseURLs(*job_key, data, referral_url);
        },
        [this](const std::vector<std::string>& urls) {
            if (!urls.empty()) {
                first_url_ = urls.front();
                fetch_button_->Enable();
            }
            results_->SetText(ListTestResults(urls));
        },
        {.disable = {parse_button_}, .on_error = [this](const std::exception_ptr& error) {
             ReportLookupTestError(this, error, "Could not parse!");
         }});
}

void EditParseNodeContentLinkPanel::FetchFirstResult() {
    fetch_status_->SetText("fetching…");
    fetcher_.Fetch(first_url_, referral_url_, nullptr, [this](FetchedExample fetched) {
        if (fetched.outcome != FetchedExample::Outcome::FETCHED)
            return fetch_status_->SetText(CutForDisplay(fetched.text));
        fetch_status_->SetText("");
        example_data_->SetData(std::move(fetched.text));
    });
}

std::string EditParseNodeContentLinkPanel::GetExampleData() const {
    return example_data_->GetData();
}

std::shared_ptr<const ParseNodeContentLink> EditParseNodeContentLinkPanel::GetValue() {
    return std::make_shared<ParseNodeContentLink>(name_->GetText(), formula_->GetValue(), children_->GetValue());
}

}  // namespace tarvel::client
