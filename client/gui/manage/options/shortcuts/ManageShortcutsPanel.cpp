#include "client/gui/manage/options/shortcuts/ManageShortcutsPanel.h"

#include <algorithm>

#include "client/core/commands/ShortcutsManager.h"
#include "client/core/db_actions/StoredObjectActions.h"
#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/HelpRow.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/windows/EditObjectInDialog.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/runtime/database/TarvelDB.h"

namespace tarvel::client {
namespace {

constexpr ListLayout SETS_LAYOUT{"shortcut_sets", 7, 32, {{{"name", STRETCH}, {"number of shortcuts", 20}}}};

constexpr const char* HELP =
    "The shortcut system is still being unified: many actions and mouse support are limited, and the built-in sets may "
    "be reset to new defaults again.\n\n"
    "Shortcuts are grouped in sets that are active in different contexts. When you press a key, the sets are consulted "
    "one after another, from the most precise focus to the broadest, until one matches.\n\n"
    "The built-in sets are always active in their contexts, and offer the actions that suit them. For example, put a "
    "key in \"media\" to open the manage tags dialog wherever media has the focus.\n\n"
    "You can also create custom sets and give them any name. They only work in the media viewer, once you have "
    "switched them on with the keyboard button of its top hover window. They are meant for tag and rating shortcuts, "
    "which the \"media\" set takes as well.";

ListRow GetSetRow(const ShortcutSetPtr& set) {
    return {set->GetName(), {ToHumanInt(static_cast<int64_t>(set->size())), set->size()}};
}

}  // namespace

ManageShortcutsPanel::ManageShortcutsPanel(wxWindow* parent, GUIContext& context)
    : ManagePanel(parent), context_(context) {
    const LayoutItem help = HelpRow(this, HELP, "Show help regarding editing shortcuts.");
    wxWindow* built_in_box = MakeBuiltInBox();
    wxWindow* custom_box = MakeCustomBox();
    SetSizer(Column({help, Grow(built_in_box), Grow(custom_box)}));
    custom_box->Show(context.options().GetBoolean("advanced_mode"));

    tasks_.Run(
        "read shortcut sets",
        [&db = context.db()] {
            return db.Read(action::serialisable_named, SERIALISABLE_TYPE_SHORTCUT_SET, std::nullopt, std::nullopt);
        },
        [this](const std::vector<SerialisablePtr>& stored) { ShowSets(stored); },
        {.disable = {built_in_box, custom_box}});
}

wxWindow* ManageShortcutsPanel::MakeBuiltInBox() {
    auto* box = new StaticBox(this, "built-in tarvel shortcut sets");
    auto* panel = new BetterListCtrlPanel(box);
    built_in_ = panel->MakeList<ShortcutSetPtr>(SETS_LAYOUT, GetSetRow);
    panel->AddEditButton([this] { built_in_->EditSelected([this](const ShortcutSetPtr& set) { return Edit(set); }); });
    box->Add(Grow(panel));
    return box;
}

wxWindow* ManageShortcutsPanel::MakeCustomBox() {
    auto* box = new StaticBox(this, "custom user sets");
    auto* note = WrappedText(
        box, "Custom shortcuts are advanced. They apply to the media viewer and must be turned on to take effect.",
        440);
    auto* panel = new BetterListCtrlPanel(box);
    custom_ = panel->MakeList<ShortcutSetPtr>(SETS_LAYOUT, GetSetRow);
    custom_->UseSimpleDelete();
    panel->AddButton("add", [this] {
        if (ShortcutSetPtr set = Edit(std::make_shared<ShortcutSet>("new shortcuts"))) custom_->AddData(set);
    });
    panel->AddEditButton([this] {
        custom_->EditSelected([this](const ShortcutSetPtr& set) {
            ShortcutSetPtr edited = Edit(set);
            if (edited) stored_names_[edited] = stored_names_[set];
            return edited;
        });
    });
    panel->AddDeleteButton();
    box->Add({note, Grow(panel)});
    return box;
}

void ManageShortcutsPanel::ShowSets(const std::vector<SerialisablePtr>& stored) {
    for (const SerialisablePtr& object : stored) {
        const ShortcutSetPtr set = ExpectSerialisable<ShortcutSet>(object);
        (Contains(SHORTCUTS_RESERVED_NAMES, set->GetName()) ? built_in_ : custom_)->AddData(set);
    }
    built_in_->Sort();
    custom_->Sort();
    original_built_in_ = built_in_->GetData();
    original_custom_ = custom_->GetData();
    for (const ShortcutSetPtr& set : original_custom_) stored_names_[set] = set->GetName();
}

ShortcutSetPtr ManageShortcutsPanel::Edit(const ShortcutSetPtr& set) {
    const ShortcutSetPtr edited = EditObjectInDialog<EditShortcutSetPanel>(this, "edit shortcuts", set, context_);
    if (edited) edited->SetNonDupeName(custom_->GetNames(set));  // the database stores one set for each name
    return edited;
}

void ManageShortcutsPanel::CommitChanges() {
    TarvelDB& db = context_.db();
    for (const SetList* list : {built_in_, custom_}) {
        for (const ShortcutSetPtr& set : list->GetData())
            db.Write(action::write_serialisable, StoredObject::From(*set));
    }
    const std::set<std::string> names = custom_->GetNames();
    for (const ShortcutSetPtr& set : original_custom_) {
        if (!names.contains(set->GetName()))
            db.Write(action::delete_serialisable_named, SERIALISABLE_TYPE_SHORTCUT_SET, set->GetName(), std::nullopt);
    }
    UpdateSetsInUse();
    context_.publisher().pub(topic::notify_new_shortcuts_data);
}

void ManageShortcutsPanel::UpdateSetsInUse() {
    ShortcutSetNames new_names;
    for (const ShortcutSetPtr& set : original_custom_) new_names[set->GetName()] = "";
    for (const ShortcutSetPtr& set : custom_->GetData()) {
        if (const std::string& stored_name = stored_names_[set]; !stored_name.empty()) {
            new_names[stored_name] = set->GetName();
        }
    }
    context_.publisher().pub(topic::renamed_shortcut_sets, new_names);

    constexpr const char* OPTION = "default_media_viewer_custom_shortcuts";  // those of new viewers
    const std::vector<std::string> old_defaults = context_.options().GetStringList(OPTION);
    const std::vector<std::string> defaults = RenameShortcutSets(old_defaults, new_names);
    if (defaults == old_defaults) return;
    context_.options().SetStringList(OPTION, defaults);
    context_.SaveClientOptions();
}

}  // namespace tarvel::client
