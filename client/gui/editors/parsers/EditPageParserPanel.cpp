#include "client/gui/editors/parsers/EditPageParserPanel.h"

#include "client/downloader/parsing/ParseFormulaHTML.h"
#include "client/downloader/parsing/ParseFormulaJSON.h"
#include "client/gui/editors/parsers/EditContentParsersPanel.h"
#include "client/gui/editors/parsers/EditFormulaPanel.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/parsers/TestPanels.h"
#include "client/gui/editors/strings/StringButtons.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

SubPageParser MakeNewSubParser(std::string_view page) {
    ParseFormulaPtr formula;
    if (LooksLikeJSON(page)) {
        formula = std::make_shared<ParseFormulaJSON>(std::vector{JSONParseRule::Key("posts")}, JSON_CONTENT_JSON);
    } else {
        const std::vector rules{ParseRuleHTML({.tag_name = "div", .tag_attributes = {{"class", "thumb"}}})};
        formula = std::make_shared<ParseFormulaHTML>(rules, HTML_CONTENT_HTML);
    }
    return {formula, std::make_shared<PageParser>("new sub page parser")};
}

}  // namespace

EditPageParserPanel::EditPageParserPanel(wxWindow* parent, GUIContext& context, const PageParser& parser,
                                         const ParseFormulaPtr& formula, std::optional<TestContext> test_context)
    : EditPanel(parent),
      context_(context),
      parser_key_(parser.GetParserKey()),
      initial_sub_parsers_(ToPointers(std::get<0>(parser.GetContentParsers()))),
      fetcher_(this, context) {
    if (!test_context) test_context = TestContext{parser.GetExampleParsingContext()};

    auto* edit_box = new StaticBox(this, "edit");
    auto* notebook = new BetterNotebook(edit_box);
    if (formula) {
        formula_ = new EditFormulaPanel(notebook, context, formula, [enclosing = *test_context] { return enclosing; });
        formula_->OnChange([this] { test_panel_->RefreshPreviews(); });
        notebook->AppendPage(formula_, "separation formula");
    }
    notebook->AppendPage(MakeMainPage(notebook, parser), "main", true);
    notebook->AppendPage(MakeSubParsersPage(notebook), "subsidiary page parsers");

    content_parsers_ = new EditContentParsersPanel(notebook, context, [this] { return GetTestContext(); },
                                                   {CONTENT_TYPE_URLS, CONTENT_TYPE_MAPPINGS, CONTENT_TYPE_HASH,
                                                    CONTENT_TYPE_TIMESTAMP, CONTENT_TYPE_TITLE, CONTENT_TYPE_VETO});
    content_parsers_->AddDatas(std::get<1>(parser.GetContentParsers()));
    notebook->AppendPage(content_parsers_, "content parsers");
    edit_box->Add(Grow(notebook));

    wxWindow* test_box = MakeTestBox(parser, std::move(*test_context));
    SetSizer(Column({
        HelpPageRow(this, "page parser", "page parsers", "downloader_parsers_page_parsers.html#page_parsers"),
        Grow(Row({Grow(edit_box), Grow(test_box)})),
    }));
    SetFocusLater(name_);
}

wxWindow* EditPageParserPanel::MakeMainPage(wxWindow* parent, const PageParser& parser) {
    auto* page = new wxPanel(parent);
    name_ = new TextCtrl(page, parser.GetName());

    auto* conversion_box = new StaticBox(page, "pre-parsing conversion");
    converter_ = new StringConverterButton(conversion_box, parser.GetStringConverter());
    converter_->OnChange([this] { test_panel_->RefreshPreviews(); });
    conversion_box->Add({
        new BetterStaticText(conversion_box,
                             "If the data this parser gets is wrapped in some quote marks or is otherwise encoded,\n"
                             "you can convert it to neat HTML/JSON first with this."),
        converter_,
    });

    auto* urls_box = new StaticBox(page, "example urls");
    const auto edit_url = [this](const std::string& url) {
        return EnterText(this, "Enter example URL.", {.default_text = url});
    };
    example_urls_ = new AddEditDeleteListBox<std::string>(
        urls_box, 6, std::identity{}, [edit_url] { return edit_url(""); }, edit_url);
    example_urls_->AddDatas(parser.GetExampleURLs());
    urls_box->Add(Grow(example_urls_));
    urls_box->Show(!formula_);

    page->SetSizer(
        Column({WrapInGrid(page, {{"name or description (optional): ", name_}}), conversion_box, Grow(urls_box)}));
    return page;
}

wxWindow* EditPageParserPanel::MakeSubParsersPage(wxWindow* parent) {
    auto* page = new BetterListCtrlPanel(parent);
    sub_parsers_ = page->MakeList<SubParserPtr>(
        FitListToDisplay(list_layout::sub_page_parsers), [](const SubParserPtr& sub_parser) {
            const auto& [formula, parser] = *sub_parser;
            return ListRow{parser->GetName(), formula->ToPrettyString(),
                           ConvertParsableContentToPrettyString(parser->GetParsableContent())};
        });
    sub_parsers_->UseSimpleDelete();
    sub_parsers_->SetData(initial_sub_parsers_);

    page->AddButton("add", [this] {
        if (const SubParserPtr added = EditSubParser(MakeNewSubParser(GetTestContext().data))) {
            sub_parsers_->AddData(added);
            sub_parsers_->Sort();
        }
    });
    page->AddEditButton([this] {
        sub_parsers_->EditSelected([this](const SubParserPtr& sub_parser) { return EditSubParser(*sub_parser); });
    });
    page->AddDeleteButton();
    return page;
}

wxWindow* EditPageParserPanel::MakeFetchBox(wxWindow* parent, const PageParser& parser) {
    auto* box = new StaticBox(parent, "fetch test data from url");
    auto* url = new TextCtrl(box, parser.GetExampleURLs().empty() ? "" : parser.GetExampleURLs().front());
    example_urls_->OnChange([=, this] {
        if (url->IsEmpty() && example_urls_->GetCount() > 0) url->SetText(example_urls_->GetValue().front());
    });
    auto* referral_url = new TextCtrl(box);
    auto* job_control = new NetworkJobControl(box, context_);

    const auto fetch = [=, this] {
        const std::string address(Trim(url->GetText()));
        const std::string referral(Trim(referral_url->GetText()));
        fetcher_.Fetch(
            address, referral.empty() ? std::nullopt : std::optional(referral), job_control,
            [this, address](FetchedExample fetched) { test_panel_->SetFetchedData(address, std::move(fetched.text)); });
    };
    url->OnEnter(fetch);
    auto* button = new BetterButton(box, "fetch test data from url", fetch);
    job_control->MoveAfterInTabOrder(button);

    box->Add({WrapInGrid(box, {{"url: ", url}, {"referral url (optional): ", referral_url}}), button, job_control});
    return box;
}

wxWindow* EditPageParserPanel::MakeTestBox(const PageParser& parser, TestContext test_context) {
    auto* box = new StaticBox(this, "test");
    const auto get_object = [this] { return TestOf(GetValue()); };
    const auto get_converter = [this] { return converter_->GetValue(); };
    if (formula_) {
        test_panel_ = new TestPanelPageParserSubsidiary(
            box, context_, get_object, get_converter, [this] { return GetFormula(); }, std::move(test_context));
    } else {
        box->Add(MakeFetchBox(box, parser));
        test_panel_ = new TestPanelPageParser(box, context_, get_object, get_converter, std::move(test_context));
    }
    box->Add(Grow(test_panel_));
    return box;
}

EditPageParserPanel::SubParserPtr EditPageParserPanel::EditSubParser(const SubPageParser& sub_parser) {
    DialogEdit dialog(this, "edit sub page parser", "deeply_nested_dialog");
    auto* panel = new EditPageParserPanel(&dialog, context_, *sub_parser.second, sub_parser.first, GetTestContext());
    const auto edited = dialog.Edit(panel);
    return edited ? std::make_shared<const SubPageParser>(panel->GetFormula(), *edited) : nullptr;
}

PageParserPtr EditPageParserPanel::GetValue() {
    return std::make_shared<PageParser>(
        name_->GetText(),
        PageParser::Fields{
            .parser_key = parser_key_,
            .string_converter = converter_->GetValue(),
            .sub_page_parsers = ToValues(KeepOrderIfUnchanged(initial_sub_parsers_, sub_parsers_->GetData())),
            .content_parsers = content_parsers_->GetData(),
            .example_urls = example_urls_->GetValue(),
            .example_parsing_context = test_panel_->GetExampleParsingContext(),
        });
}

ParseFormulaPtr EditPageParserPanel::GetFormula() const {
    return formula_ ? formula_->GetValue() : nullptr;
}

TestContext EditPageParserPanel::GetTestContext() const {
    return test_panel_->GetTestContext();
}

}  // namespace tarvel::client
