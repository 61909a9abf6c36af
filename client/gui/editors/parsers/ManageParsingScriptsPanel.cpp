#include "client/gui/editors/parsers/ManageParsingScriptsPanel.h"

#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/stored/PNGObjects.h"
#include "client/gui/editors/parsers/LookupEditorParts.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/PngExportPanels.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {

namespace {

constexpr ListLayout SCRIPTS_LAYOUT{
    "parsing_scripts", 9, 36, {{{"name", 24}, {"query type", 12}, {"script type", 12}, {"produces", STRETCH}}}};

}  // namespace

ManageParsingScriptsPanel::ManageParsingScriptsPanel(wxWindow* parent, GUIContext& context)
    : ManagePanel(parent), context_(context) {
    auto* panel = new BetterListCtrlPanel(this);
    scripts_ = panel->MakeList<LookupScriptPtr>(SCRIPTS_LAYOUT, [](const LookupScriptPtr& script) {
        const auto texts = script->ToPrettyStrings();
        return ListRow(texts.begin(), texts.end());
    });
    scripts_->UseSimpleDelete();
    AddButtons(panel);
    SetSizer(Column({Grow(panel)}));

    panel->Disable();
    tasks_.Run(
        "read file lookup scripts",
        [&db = context.db()] {
            return db.Read(action::serialisable_named, ParseRootFileLookup::SERIALISABLE_TYPE, std::nullopt,
                           std::nullopt);
        },
        [this, panel](const std::vector<SerialisablePtr>& stored) {
            for (const SerialisablePtr& script : stored) AddIfScript(script);
            original_ = scripts_->GetData();
            loaded_ = true;
            panel->Enable();
        });
}

void ManageParsingScriptsPanel::AddButtons(BetterListCtrlPanel* panel) {
    const auto get_selection = [this] { return BundleObjects(scripts_->GetSelectedObjects()); };
    const auto add = [this](const SerialisablePtr& object) { return AddIfScript(object); };

    panel->AddMenuButton("add",
                         {MenuItem::Normal("file lookup script", "A script that fetches content for a known file.",
                                           [this] { AddNew(); })});
    panel->AddMenuButton(
        "export",
        {
            MenuItem::Normal("to clipboard", "Serialise the script and put it on your clipboard.",
                             [get_selection] { ToClipboard(get_selection()->DumpToString()); }),
            MenuItem::Normal(
                "to png",
                "Serialise the script and encode it to an image file you can easily share with other tarvel users.",
                [this, get_selection] { ReviewInDialog<PngExportPanel>(this, "export to png", get_selection()); }),
        },
        Enabled::ON_SELECTION);
    panel->AddMenuButton(
        "import", {
                      MenuItem::Normal("from clipboard", "Load a script from text in your clipboard.",
                                       [this, add] { ImportLookupObjectsFromClipboard(this, add); }),
                      MenuItem::Normal("from png", "Load a script from an encoded png.", [this] { ImportFromPng(); }),
                  });
    panel->AddButton(
        "duplicate",
        [this] {
            for (const LookupScriptPtr& script : scripts_->GetSelected()) scripts_->AddData(CopyUnderFreeName(*script));
        },
        Enabled::ON_SELECTION);
    panel->AddEditButton([this] { Edit(); });
    panel->AddDeleteButton();
}

LookupScriptPtr ManageParsingScriptsPanel::CopyUnderFreeName(const ParseRootFileLookup& script,
                                                             const LookupScriptPtr& replaced) const {
    auto copy = std::make_shared<ParseRootFileLookup>(script);
    copy->SetNonDupeName(scripts_->GetNames(replaced));
    return copy;
}

bool ManageParsingScriptsPanel::AddIfScript(const SerialisablePtr& object) {
    const auto* script = dynamic_cast<const ParseRootFileLookup*>(object.get());
    if (script) scripts_->AddData(CopyUnderFreeName(*script));
    return script != nullptr;
}

void ManageParsingScriptsPanel::AddNew() {
    const StringConverter to_hex({{STRING_TRANSFORMATION_ENCODE, "hex"}}, "some hash bytes");
    const ParseRootFileLookup script("new script",
                                     {.file_identifier_string_converter = to_hex, .file_identifier_arg_name = "md5"});
    if (const auto edited =
            EditInDialog<EditParsingScriptFileLookupPanel>(this, "edit file metadata lookup script", context_, script))
        scripts_->AddData(CopyUnderFreeName(**edited));
}

void ManageParsingScriptsPanel::Edit() {
    const auto alive = tasks_.token();
    for (const LookupScriptPtr& script : scripts_->GetSelected()) {
        const auto edited =
            EditObjectInDialog<EditParsingScriptFileLookupPanel>(this, "edit file lookup script", script, context_);
        if (alive.expired()) return;
        if (edited && edited != script) scripts_->ReplaceData(script, CopyUnderFreeName(*edited, script));
    }
}

void ManageParsingScriptsPanel::ImportFromPng() {
    const auto path = ChooseFile(this, "select the png with the encoded script", "PNG (*.png)|*.png");
    if (!path) return;

    tasks_.Run(
        "read script png",
        [path = *path] {
            const Bytes payload = LoadFromPng(path);
            try {
                return CreateFromNetworkBytes(payload);
            } catch (const std::exception&) {
                throw SerialisationException("I could not understand what was encoded in the png!");
            }
        },
        [this](const SerialisablePtr& object) {
            ImportLookupObjects(this, object, [this](const SerialisablePtr& member) { return AddIfScript(member); });
        },
        {.on_error = [this](const std::exception_ptr& error) { ShowMessageBox(this, DescribeError(error).text); }});
}

void ManageParsingScriptsPanel::CommitChanges() {
    if (!loaded_) return;  // the empty list would delete every script

    std::vector<StoredObject> stored;
    for (const LookupScriptPtr& script : scripts_->GetData()) stored.push_back(StoredObject::From(*script));
    context_.db().WriteSynchronous(action::serialisables_overwrite, {ParseRootFileLookup::SERIALISABLE_TYPE},
                                   std::move(stored));
}

}  // namespace tarvel::client
