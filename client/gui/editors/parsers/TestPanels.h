#pragma once

#include <wx/panel.h>

#include "client/gui/editors/parsers/ExampleData.h"
#include "client/gui/editors/parsers/ExampleFetcher.h"
#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

// The test boxes of the parser editors. They hold an example page and show what the object being edited makes of it.
// All parsing runs on workers, so that a huge page or a slow pattern never blocks the window. GUI thread only.

class BetterNotebook;
class DataPreviewPage;
class StringToStringDictButton;
class TextCtrl;

// The ParsePretty of an immutable object; a worker calls it.
using ParseTest = std::function<std::string(const ParsingContext&, const std::string&)>;
// Builds the object from the editor's controls. It may veto.
using ObjectCallable = std::function<ParseTest()>;

template <class Parser>
ParseTest TestOf(std::shared_ptr<Parser> parser) {
    return
        [parser](const ParsingContext& context, const std::string& data) { return parser->ParsePretty(context, data); };
}

// For formulae and content parsers.
class TestPanel : public wxPanel {
public:
    TestPanel(wxWindow* parent, GUIContext& context, ObjectCallable get_object, TestContext test_context = {});

    const ParsingContext& GetExampleParsingContext() const;
    void SetExampleParsingContext(ParsingContext parsing_context);
    void SetExampleData(std::string data);
    void SetFetchedData(const std::string& url, std::string data);  // also sets the context's "url"
    void RefreshPreviews();

    virtual TestContext GetTestContext();
    void TestParse();

protected:
    // Adds a page with a copy and a refresh button.
    DataPreviewPage* AddPreviewPage(std::string_view name, std::string_view copy_tooltip,
                                    std::function<std::string()> get_text_to_copy);
    const ExampleData& GetProcessedData();  // does the work itself if the worker has not finished

    virtual void CompleteInput(ExampleInput&) {}
    virtual void ShowPreviews(const ExampleData& data);
    virtual ParseTest MakeTest() { return get_object_(); }

private:
    void FetchFromURL();
    void Paste();
    void UpdateTestButton();

    GUIContext& context_;
    const ObjectCallable get_object_;
    std::shared_ptr<const ExampleInput> input_;
    std::optional<ExampleData> processed_;  // of input_
    bool testing_ = false;

    StringToStringDictButton* parsing_context_;
    BetterNotebook* previews_;
    DataPreviewPage* raw_page_;
    wxWindow* test_button_;
    TextCtrl* results_;
    ExampleFetcher fetcher_;
    WindowTasks tasks_{this};
};

// Also shows the page after the parser's pre-parsing conversion, and hands that to child editors. The parser itself is
// tested on the raw page, since it does its own conversion.
class TestPanelPageParser : public TestPanel {
public:
    TestPanelPageParser(wxWindow* parent, GUIContext& context, ObjectCallable get_object,
                        std::function<StringConverter()> get_converter, TestContext test_context);

    TestContext GetTestContext() override;

protected:
    void CompleteInput(ExampleInput& input) override { input.converter = get_converter_(); }
    void ShowPreviews(const ExampleData& data) override;

private:
    const std::function<StringConverter()> get_converter_;
    DataPreviewPage* conversion_page_;
};

// Also separates the page into posts. The parser is tested on each of them, and child editors get the first.
class TestPanelPageParserSubsidiary : public TestPanelPageParser {
public:
    TestPanelPageParserSubsidiary(wxWindow* parent, GUIContext& context, ObjectCallable get_object,
                                  std::function<StringConverter()> get_converter,
                                  std::function<ParseFormulaPtr()> get_formula, TestContext test_context);

    TestContext GetTestContext() override;

protected:
    void CompleteInput(ExampleInput& input) override;
    void ShowPreviews(const ExampleData& data) override;
    ParseTest MakeTest() override;

private:
    const std::function<ParseFormulaPtr()> get_formula_;  // may return null
    DataPreviewPage* separation_page_;
};

}  // namespace tarvel::client
