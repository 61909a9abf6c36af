#include "client/gui/editors/parsers/EditParsingScriptFileLookupPanel.h"

#include <fmt/format.h>

#include "client/gui/editors/parsers/EditNodes.h"
#include "client/gui/editors/parsers/LookupEditorParts.h"
#include "client/gui/editors/parsers/ScriptManagementControl.h"
#include "client/gui/editors/strings/StringButtons.h"
#include "client/gui/editors/strings/StringToStringDictControl.h"
#include "client/gui/widgets/controls/Kit.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

FileIdentifier ReadTestArgument(FileIdentifierType type, const std::string& argument) {
    if (type == FILE_IDENTIFIER_TYPE_USER_INPUT) return argument;
    if (type == FILE_IDENTIFIER_TYPE_FILE) {
        std::error_code error;
        if (!std::filesystem::exists(argument, error)) throw VetoException("That file does not exist!");
        return argument;
    }
    try {
        return Bytes::FromHex(argument);
    } catch (const SerialisationException&) {
        throw VetoException("That is not a hash in hexadecimal!");
    }
}

std::string MakeDisplayable(std::string data) {
    if (data.find('\0') == std::string::npos) return data;
    return fmt::format("The fetched data, which had length {}, did not appear to be displayable text.",
                       ToHumanBytes(static_cast<int64_t>(CountCodePoints(data))));
}

}  // namespace

EditParsingScriptFileLookupPanel::EditParsingScriptFileLookupPanel(wxWindow* parent, GUIContext& context,
                                                                   const ParseRootFileLookup& script)
    : EditPanel(parent), context_(context) {
    auto* notebook = new BetterNotebook(this);
    notebook->AppendPage(MakeEditPage(notebook, script), "edit", true);
    notebook->AppendPage(MakeTestPage(notebook), "test");
    notebook->AppendPage(MakeInfoPage(notebook,
                                      "This script looks up tags for a single file.\n\n"
                                      "It builds a query from the file's identifier, downloads the result, and passes "
                                      "that to its parsing children."),
                         "info");
    SetSizer(Column({Grow(notebook)}));
    SetFocusLater(name_);
}

EditParsingScriptFileLookupPanel::~EditParsingScriptFileLookupPanel() {
    if (job_key_) job_key_->Cancel();
}

wxWindow* EditParsingScriptFileLookupPanel::MakeEditPage(wxWindow* parent, const ParseRootFileLookup& script) {
    const ParseRootFileLookup::Fields& fields = script.ToTuple();

    auto* page = new wxPanel(parent);
    name_ = new TextCtrl(page, script.GetName());

    auto* query_box = new StaticBox(page, "query");
    url_ = new TextCtrl(query_box, fields.url);
    query_type_ = new BetterChoice<QueryType>(query_box, {{"GET", GET}, {"POST", POST}}, fields.query_type);
    identifier_type_ = new BetterChoice<FileIdentifierType>(query_box);
    for (const auto& [type, label] : file_identifier_string_lookup) identifier_type_->Append(label, type);
    identifier_type_->SetValue(fields.file_identifier_type);
    identifier_converter_ = new StringConverterButton(query_box, fields.file_identifier_string_converter);
    argument_name_ = new TextCtrl(query_box, fields.file_identifier_arg_name);

    auto* arguments_box = new StaticBox(query_box, "static arguments");
    static_args_ = new StringToStringDictControl(arguments_box, fields.static_args, {.min_height = 4});
    arguments_box->Add(Grow(static_args_));

    wxSizer* query =
        WrapInGrid(query_box, {
                                  {"query type: ", query_type_},
                                  {"file identifier type: ", identifier_type_},
                                  {"file identifier conversion (typically to hex): ", identifier_converter_},
                                  {"file identifier GET/POST argument name: ", argument_name_},
                              });
    query_box->Add({new BetterStaticText(query_box, "This query will be executed first."),
                    WrapInGrid(query_box, {{"url", url_}}), Row({Grow(query), Grow(arguments_box)})});

    auto* children_box = new StaticBox(page, "content parsing children");
    children_ = new EditNodes(
        children_box, context_, fields.children, [this] { return url_->GetText(); },
        [this] { return example_data_->GetData(); });
    children_box->Add({
        new BetterStaticText(
            children_box,
            "The data returned by the query will be passed to each of these children for content parsing."),
        Grow(children_),
    });

    page->SetSizer(Column({WrapInGrid(page, {{"script name: ", name_}}), query_box, Grow(children_box)}));
    return page;
}

wxWindow* EditParsingScriptFileLookupPanel::MakeTestPage(wxWindow* parent) {
    auto* page = new wxPanel(parent);
    script_control_ = new ScriptManagementControl(page, context_);
    test_argument_ = new TextCtrl(page, "enter example file path, hex hash, or raw user input here");
    fetch_button_ = new BetterButton(page, "fetch response", [this] { FetchResponse(); });
    example_data_ = new ExampleDataBox(page);
    parse_button_ = new BetterButton(page, "test parse (note if you have 'link' nodes, they will make their requests)",
                                     [this] { TestParse(); });
    results_ = NewResultsBox(page);

    page->SetSizer(Column({script_control_, Row({Grow(test_argument_), fetch_button_}), Grow(example_data_),
                           parse_button_, Grow(results_)}));
    return page;
}

JobKeyPtr EditParsingScriptFileLookupPanel::StartTestJob() {
    job_key_ = MakeLookupTestJobKey();
    script_control_->SetJobKey(job_key_);
    return job_key_;
}

void EditParsingScriptFileLookupPanel::FetchResponse() {
    const FileIdentifier identifier = ReadTestArgument(identifier_type_->GetValue(), test_argument_->GetText());
    const auto report = [this](const std::exception_ptr& error) {
        ReportLookupTestError(this, error, fmt::format("Could not fetch data!\n\n{}", DescribeError(error).text));
    };
    tasks_.Run(
        "test lookup query",
        [&engine = context_.network_engine(), script = GetValue(), job_key = StartTestJob(), identifier] {
            const ScopeExit finish([&] { job_key->Finish(); });
            return MakeDisplayable(script->FetchParsingText(engine, *job_key, identifier));
        },
        [this](std::string data) { example_data_->SetData(std::move(data)); },
        {.disable = {fetch_button_, parse_button_}, .on_error = report});
}

void EditParsingScriptFileLookupPanel::TestParse() {
    tasks_.Run(
        "test lookup script",
        [&engine = context_.network_engine(), script = GetValue(), job_key = StartTestJob(),
         data = example_data_->GetData()] {
            const ScopeExit finish([&] { job_key->Finish(); });
            std::vector<std::string> lines;
            for (const ParseResult& result : script->Parse(engine, *job_key, data))
                lines.push_back(ConvertParseResultToPrettyString(result));
            return ListTestResults(lines);
        },
        [this](const std::string& text) { results_->SetText(text); },
        {.disable = {fetch_button_, parse_button_}, .on_error = [this](const std::exception_ptr& error) {
             ReportLookupTestError(this, error, "Could not parse!");
         }});
}

LookupScriptPtr EditParsingScriptFileLookupPanel::GetValue() {
    return std::make_shared<ParseRootFileLookup>(
        name_->GetText(), ParseRootFileLookup::Fields{
                              .url = url_->GetText(),
                              .query_type = query_type_->GetValue(),
                              .file_identifier_type = identifier_type_->GetValue(),
                              .file_identifier_string_converter = identifier_converter_->GetValue(),
                              .file_identifier_arg_name = argument_name_->GetText(),
                              .static_args = static_args_->GetValue(),
                              .children = children_->GetValue(),
                          });
}

}  // namespace tarvel::client
