#include "client/gui/manage/options/shortcuts/EditShortcutSetPanel.h"

#include "client/core/services/ServicesManager.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/lists/BetterListCtrlPanel.h"
#include "client/gui/widgets/windows/GUIContext.h"

namespace tarvel::client {
namespace {

constexpr ListLayout SHORTCUTS_LAYOUT{"shortcuts", 18, 56, {{{"shortcut", 22}, {"command", STRETCH}}}};

}  // namespace

EditShortcutSetPanel::EditShortcutSetPanel(wxWindow* parent, GUIContext& context, const ShortcutSet& set)
    : EditPanel(parent), context_(context), is_custom_(!Contains(SHORTCUTS_RESERVED_NAMES, set.GetName())) {
    name_ = new TextCtrl(this, set.GetName());
    name_->Enable(is_custom_);

    auto* panel = new BetterListCtrlPanel(this);
    list_ = panel->MakeList<RowPtr>(SHORTCUTS_LAYOUT, [&context](const RowPtr& row) {
        return ListRow{row->first.ToString(), row->second.ToString(context.services())};
    });
    list_->UseSimpleDelete();
    std::vector<RowPtr> rows;
    for (const auto& [shortcut, command] : set) rows.push_back(std::make_shared<ShortcutAndCommand>(shortcut, command));
    list_->SetData(rows);
    list_->Sort(1);

    panel->AddButton("add", [this] {
        if (RowPtr row = EditRow({Shortcut(), ApplicationCommand()})) list_->AddData(row);
    });
    panel->AddEditButton([this] { list_->EditSelected([this](const RowPtr& row) { return EditRow(*row); }); });
    panel->AddButton("remove", [this] { list_->ProcessDeleteAction(); }, Enabled::ON_SELECTION);

    SetSizer(Column({WrapInText(name_, this, "name: "), Grow(panel)}));
}

EditShortcutSetPanel::RowPtr EditShortcutSetPanel::EditRow(const ShortcutAndCommand& row) {
    auto edited =
        EditInDialog<EditShortcutAndCommandPanel>(this, "edit shortcut command", context_, row, name_->GetText());
    return edited ? std::make_shared<ShortcutAndCommand>(std::move(*edited)) : nullptr;
}

ShortcutSetPtr EditShortcutSetPanel::GetValue() {
    if (is_custom_ && Contains(SHORTCUTS_RESERVED_NAMES, name_->GetText()))
        throw VetoException("That name is reserved--please pick another!");
    auto set = std::make_shared<ShortcutSet>(name_->GetText());
    for (const RowPtr& row : list_->GetData()) set->SetCommand(row->first, row->second);
    return set;
}

}  // namespace tarvel::client
