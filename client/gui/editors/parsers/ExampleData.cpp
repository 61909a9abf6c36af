#include "client/gui/editors/parsers/ExampleData.h"

#include <fmt/format.h>

#include "foundation/base/ReportErrors.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t PREVIEW_CHARACTERS = 1024;
constexpr size_t MAX_SHOWN_LINE_CHARACTERS = 4096;
constexpr size_t MAX_SHOWN_BYTES = 256 << 10;

std::string MakePreviewText(std::string_view text) {
    const std::string_view start = CutToCodePoints(text, PREVIEW_CHARACTERS);
    return start.size() == text.size() ? std::string(text) : fmt::format("PREVIEW:\n{}", start);
}

DataPreview MakePreview(std::string_view data) {
    const char* type = LooksLikeJSON(data)   ? "looks like JSON"
                       : LooksLikeHTML(data) ? "looks like HTML"
                                             : "uncertain data type";
    return {fmt::format("{} total, {}", ToHumanBytes(static_cast<int64_t>(CountCodePoints(data))), type),
            MakePreviewText(data)};
}

DataPreview DescribeFailure() {
    return {"Could not convert.", CutForDisplay(DescribeTestError())};
}

void Convert(const ExampleInput& input, ExampleData& data) {
    data.converted = input.raw.data;
    if (!input.converter.MakesChanges()) {
        data.conversion_preview = {data.raw_preview.description, "No changes made."};
        return;
    }
    ReportErrors(
        [&] {
            const ParsedValue value = input.converter.Convert(input.raw.data);
            const std::string pretty = MakeParsedTextPretty(value);
            // The page parser reads decoded bytes as UTF-8, so that is what its children get.
            const auto* bytes = std::get_if<Bytes>(&value);
            data.converted = bytes && IsValidUTF8(bytes->view()) ? bytes->str() : pretty;
            data.conversion_preview = {MakePreview(data.converted).description, MakePreviewText(pretty)};
        },
        [&] { data.conversion_preview = DescribeFailure(); });
}

void Separate(const ExampleInput& input, ExampleData& data) {
    if (!input.separation_formula) {
        data.separation_preview = {"No formula set!", ""};
        return;
    }
    ReportErrors(
        [&] {
            data.posts = input.separation_formula->ParseTexts(input.raw.parsing_context, data.converted);
            data.separation_preview = {fmt::format("{} subsidiary posts parsed", ToHumanInt(std::ssize(data.posts))),
                                       MakePreviewText(JoinTexts(data.posts, "\n\n"))};
        },
        [&] { data.separation_preview = DescribeFailure(); });
}

}  // namespace

ExampleData ProcessExampleData(const ExampleInput& input) {
    ExampleData data;
    data.raw_preview =
        input.raw.data.empty() ? DataPreview{"no example data set yet", ""} : MakePreview(input.raw.data);
    Convert(input, data);
    Separate(input, data);
    return data;
}

std::string DescribeTestError() {
    const ErrorDescription error = DescribeError();
    const std::string summary = fmt::format("{}: {}", error.kind, error.text);
    if (error.trace.starts_with(summary)) return fmt::format("Exception:\n{}", error.trace);
    return fmt::format("Exception:\n{}\n{}", summary, error.trace);
}

std::string CutForDisplay(std::string_view text) {
    std::string shown;
    while (!text.empty()) {
        if (shown.size() >= MAX_SHOWN_BYTES) {
            shown += fmt::format("(another {} is not shown)", ToHumanBytes(std::ssize(text)));
            break;
        }
        const std::string_view line = text.substr(0, text.find('\n'));
        const std::string_view start = CutToCodePoints(line, MAX_SHOWN_LINE_CHARACTERS);
        shown += start;
        if (start.size() < line.size()) shown += "…";
        if (line.size() == text.size()) break;
        shown += '\n';
        text.remove_prefix(line.size() + 1);
    }
    return shown;
}

}  // namespace tarvel::client
