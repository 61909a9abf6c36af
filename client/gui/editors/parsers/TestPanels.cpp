#include "client/gui/editors/parsers/TestPanels.h"

#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/strings/StringToStringDictControl.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

// A description with some buttons, above the start of the data.
class DataPreviewPage : public wxPanel {
public:
    explicit DataPreviewPage(wxWindow* parent)
        : wxPanel(parent),
          description_(new BetterStaticText(this, "", wxST_ELLIPSIZE_END)),
          preview_(new SaneMultilineTextCtrl(this, "", wxTE_READONLY, FitToDisplay({60, 9}))),
          top_row_(Row({{description_, FLAGS_VCENTER_EXPAND_DEPTH_ONLY}})) {
        SetSizer(Column({top_row_, Grow(preview_)}));
    }

    void AddButton(const wxBitmap& icon, std::string_view tooltip, ButtonCallback callback) {
        AddToSizer(top_row_, new BetterBitmapButton(this, icon, std::move(callback), tooltip));
    }

    void SetPreview(const DataPreview& preview) {
        description_->SetText(preview.description);
        preview_->SetText(preview.text);
    }

private:
    BetterStaticText* const description_;
    TextCtrl* const preview_;
    BetterBoxSizer* const top_row_;
};

// ---- TestPanel

TestPanel::TestPanel(wxWindow* parent, GUIContext& context, ObjectCallable get_object, TestContext test_context)
    : wxPanel(parent),
      context_(context),
      get_object_(std::move(get_object)),
      input_(std::make_shared<ExampleInput>(ExampleInput{std::move(test_context)})),
      fetcher_(this, context) {
    parsing_context_ = new StringToStringDictButton(this, "edit example parsing context");
    parsing_context_->SetValue(input_->raw.parsing_context);

    previews_ = new BetterNotebook(this);
    raw_page_ = previews_->AppendPage(new DataPreviewPage(previews_), "raw data", true);
    raw_page_->AddButton(GlobalBMPs::copy, "Copy the current example data to the clipboard.",
                         [this] { context_.publisher().pub(topic::clipboard, input_->raw.data); });
    raw_page_->AddButton(GlobalBMPs::link, "Fetch data from a URL.", [this] { FetchFromURL(); });
    raw_page_->AddButton(GlobalBMPs::paste, "Paste the current clipboard data into here.", [this] { Paste(); });

    test_button_ = new BetterButton(this, "test parse", [this] { TestParse(); });
    results_ = new SaneMultilineTextCtrl(this, "Successfully parsed results will be printed here.", wxTE_READONLY,
                                         FitToDisplay({80, 12}));
    SetSizer(Column({parsing_context_, Grow(previews_, 2), test_button_, Grow(results_, 5)}));
    UpdateTestButton();

    // The subclass and the editor are not built yet.
    tasks_.Post([this] { RefreshPreviews(); });
}

const ParsingContext& TestPanel::GetExampleParsingContext() const {
    return parsing_context_->GetValue();
}

void TestPanel::SetExampleParsingContext(ParsingContext parsing_context) {
    parsing_context_->SetValue(std::move(parsing_context));
}

void TestPanel::SetExampleData(std::string data) {
    auto input = std::make_shared<ExampleInput>(ExampleInput{{GetExampleParsingContext(), std::move(data)}});
    CompleteInput(*input);
    input_ = input;
    processed_.reset();
    UpdateTestButton();

    tasks_.Run(
        "preview example data", [input] { return ProcessExampleData(*input); },
        [this, input](ExampleData processed) {
            if (input != input_) return;
            processed_ = std::move(processed);
            ShowPreviews(*processed_);
        });
}

void TestPanel::SetFetchedData(const std::string& url, std::string data) {
    ParsingContext parsing_context = GetExampleParsingContext();
    parsing_context.Set("url", url);
    SetExampleParsingContext(std::move(parsing_context));
    SetExampleData(std::move(data));
}

void TestPanel::RefreshPreviews() {
    SetExampleData(input_->raw.data);
}

TestContext TestPanel::GetTestContext() {
    return {GetExampleParsingContext(), input_->raw.data};
}

const ExampleData& TestPanel::GetProcessedData() {
    if (!processed_) {
        ExampleInput input = *input_;
        CompleteInput(input);
        processed_ = ProcessExampleData(input);
    }
    return *processed_;
}

DataPreviewPage* TestPanel::AddPreviewPage(std::string_view name, std::string_view copy_tooltip,
                                           std::function<std::string()> get_text_to_copy) {
    auto* page = previews_->AppendPage(new DataPreviewPage(previews_), name);
    page->AddButton(GlobalBMPs::copy, copy_tooltip, [this, get_text = std::move(get_text_to_copy)] {
        context_.publisher().pub(topic::clipboard, get_text());
    });
    page->AddButton(GlobalBMPs::refresh, "Refresh the previews.", [this] { RefreshPreviews(); });
    return page;
}

void TestPanel::ShowPreviews(const ExampleData& data) {
    raw_page_->SetPreview(data.raw_preview);
}

void TestPanel::UpdateTestButton() {
    test_button_->Enable(!testing_ && !input_->raw.data.empty());
}

void TestPanel::FetchFromURL() {
    const auto entered = EnterText(this, "Enter URL to fetch data for.", {.default_text = "enter url"});
    if (!entered) return;
    const std::string url(Trim(*entered));
    fetcher_.Fetch(url, std::nullopt, nullptr,
                   [this, url](FetchedExample fetched) { SetFetchedData(url, std::move(fetched.text)); });
}

void TestPanel::Paste() {
    std::string text;
    try {
        text = GetClipboardText();
    } catch (const TarvelException& error) {
        return ShowMessageBox(this, error.what());
    }
    SetExampleData(std::move(text));
}

void TestPanel::TestParse() {
    ParseTest test;
    if (!ReportErrors([&] { test = MakeTest(); }, [&] { results_->SetText(DescribeTestError()); })) return;

    testing_ = true;
    if (WindowHasFocus(test_button_)) results_->SetFocus();  // once disabled, the button would get no more keys
    UpdateTestButton();
    results_->SetText("parsing…");
    tasks_.Run(
        "test parse",
        [test, parsing_context = GetExampleParsingContext(), input = input_] {
            std::string text;
            ReportErrors([&] { text = test(parsing_context, input->raw.data); }, [&] { text = DescribeTestError(); });
            return CutForDisplay(text);
        },
        [this](const std::string& text) { results_->SetText(text); }, {.finally = [this] {
            testing_ = false;
            UpdateTestButton();
        }});
}

// ---- TestPanelPageParser

TestPanelPageParser::TestPanelPageParser(wxWindow* parent, GUIContext& context, ObjectCallable get_object,
                                         std::function<StringConverter()> get_converter, TestContext test_context)
    : TestPanel(parent, context, std::move(get_object), std::move(test_context)),
      get_converter_(std::move(get_converter)) {
    conversion_page_ =
        AddPreviewPage("post pre-parsing conversion", "Copy the current post conversion data to the clipboard.",
                       [this] { return GetProcessedData().converted; });
}

TestContext TestPanelPageParser::GetTestContext() {
    return {GetExampleParsingContext(), GetProcessedData().converted};
}

void TestPanelPageParser::ShowPreviews(const ExampleData& data) {
    TestPanel::ShowPreviews(data);
    conversion_page_->SetPreview(data.conversion_preview);
}

// ---- TestPanelPageParserSubsidiary

TestPanelPageParserSubsidiary::TestPanelPageParserSubsidiary(wxWindow* parent, GUIContext& context,
                                                             ObjectCallable get_object,
                                                             std::function<StringConverter()> get_converter,
                                                             std::function<ParseFormulaPtr()> get_formula,
                                                             TestContext test_context)
    : TestPanelPageParser(parent, context, std::move(get_object), std::move(get_converter), std::move(test_context)),
      get_formula_(std::move(get_formula)) {
    separation_page_ =
        AddPreviewPage("post separation conversion", "Copy the current post separation data to the clipboard.",
                       [this] { return JoinTexts(GetProcessedData().posts, "\n\n"); });
    SetMinSizeInCharacters(separation_page_, 64);  // room for the three tabs
}

TestContext TestPanelPageParserSubsidiary::GetTestContext() {
    const std::vector<std::string>& posts = GetProcessedData().posts;
    return {GetExampleParsingContext(), posts.empty() ? "" : posts.front()};
}

void TestPanelPageParserSubsidiary::CompleteInput(ExampleInput& input) {
    TestPanelPageParser::CompleteInput(input);
    input.separation_formula = get_formula_();
}

void TestPanelPageParserSubsidiary::ShowPreviews(const ExampleData& data) {
    TestPanelPageParser::ShowPreviews(data);
    separation_page_->SetPreview(data.separation_preview);
}

ParseTest TestPanelPageParserSubsidiary::MakeTest() {
    return [test = TestPanelPageParser::MakeTest(), formula = get_formula_()](const ParsingContext& context,
                                                                              const std::string& data) {
        if (!formula) return test(context, data);
        std::vector<std::string> texts;
        for (const std::string& post : formula->ParseTexts(context, data)) texts.push_back(test(context, post));
        return JoinTexts(texts, "\n\n");
    };
}

}  // namespace tarvel::client
