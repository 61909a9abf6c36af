#pragma once

#include "client/downloader/network/ParseRootFileLookup.h"
#include "client/gui/widgets/controls/Choices.h"
#include "client/gui/widgets/windows/Panels.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class EditNodes;
class ExampleDataBox;
class ScriptManagementControl;
class StringConverterButton;
class StringToStringDictControl;
class TextCtrl;

using LookupScriptPtr = std::shared_ptr<const ParseRootFileLookup>;

// Edits a file lookup script, and tries out its query and its children. Destroying it cancels a running test.
class EditParsingScriptFileLookupPanel : public EditPanel<LookupScriptPtr> {
public:
    EditParsingScriptFileLookupPanel(wxWindow* parent, GUIContext& context, const ParseRootFileLookup& script);
    ~EditParsingScriptFileLookupPanel() override;

    LookupScriptPtr GetValue() override;

private:
    wxWindow* MakeEditPage(wxWindow* parent, const ParseRootFileLookup& script);
    wxWindow* MakeTestPage(wxWindow* parent);
    JobKeyPtr StartTestJob();
    void FetchResponse();
    void TestParse();

    GUIContext& context_;
    JobKeyPtr job_key_;  // of the latest test

    TextCtrl* name_;
    TextCtrl* url_;
    BetterChoice<QueryType>* query_type_;
    BetterChoice<FileIdentifierType>* identifier_type_;
    StringConverterButton* identifier_converter_;
    TextCtrl* argument_name_;
    StringToStringDictControl* static_args_;
    EditNodes* children_;

    ScriptManagementControl* script_control_;
    TextCtrl* test_argument_;
    wxWindow* fetch_button_;
    ExampleDataBox* example_data_;
    wxWindow* parse_button_;
    TextCtrl* results_;
    WindowTasks tasks_{this};
};

}  // namespace tarvel::client
