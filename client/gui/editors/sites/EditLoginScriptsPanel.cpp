#include "client/gui/editors/sites/EditLoginScriptsPanel.h"

#include "client/downloader/network/DefaultScripts.h"
#include "client/gui/editors/parsers/EditorHelpers.h"
#include "client/gui/editors/sites/EditLoginScriptPanel.h"

namespace tarvel::client {

EditLoginScriptsPanel::EditLoginScriptsPanel(wxWindow* parent, GUIContext& context,
                                             const std::vector<LoginScriptPtr>& scripts)
    : EditPanel(parent) {
    const auto get_row = [](const LoginScriptPtr& script) {
        return ListRow{script->GetName(), JoinSorted(script->GetExampleDomains(), ", ")};
    };
    const auto edit = [this, &context](const LoginScriptPtr& script) {
        return EditInDialog<EditLoginScriptPanel>(this, NestedTitle("edit login script"), context, *script);
    };
    scripts_ = new DefinitionList<LoginScriptDomain>(this,
                                                     {
                                                         .layout = list_layout::login_scripts,
                                                         .get_row = get_row,
                                                         .new_name = "login script",
                                                         .edit = edit,
                                                         .regenerate_key = &LoginScriptDomain::RegenerateLoginScriptKey,
                                                         .get_defaults = GetDefaultLoginScripts,
                                                     },
                                                     scripts);
    SetSizer(Column({Grow(scripts_)}));
}

}  // namespace tarvel::client
