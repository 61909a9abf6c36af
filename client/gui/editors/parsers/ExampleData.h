#pragma once

#include <functional>

#include "client/downloader/parsing/ParseFormula.h"

namespace tarvel::client {

// What the test panels make of the user's example page. No windows; any thread may call these functions.

// What an editor hands to the editors that it opens: the data as it will really reach them.
struct TestContext {
    ParsingContext parsing_context = {};
    std::string data = {};
};
using TestContextCallable = std::function<TestContext()>;

struct ExampleInput {
    TestContext raw;
    StringConverter converter = {};           // of a page parser
    ParseFormulaPtr separation_formula = {};  // of a subsidiary page parser
};

struct DataPreview {
    std::string description;
    std::string text;
};

struct ExampleData {
    std::string converted;  // the raw data if the conversion fails
    std::vector<std::string> posts;
    DataPreview raw_preview;
    DataPreview conversion_preview;
    DataPreview separation_preview;
};

// Converts and separates the data. An error becomes the text of a preview.
ExampleData ProcessExampleData(const ExampleInput& input);

// "Exception:", and the kind, text and origin of the error that is being handled.
std::string DescribeTestError();

// Shortens very long lines and texts, which would block a text box for seconds.
std::string CutForDisplay(std::string_view text);

}  // namespace tarvel::client
