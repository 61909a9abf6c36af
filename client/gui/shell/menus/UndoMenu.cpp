#include <fmt/format.h>

#include "client/gui/shell/FrameGUI.h"
#include "client/gui/shell/menus/Menus.h"
#include "client/media/UndoManager.h"

namespace tarvel::client {

void FillUndoMenu(wxMenu* menu, FrameGUI& frame, const MenuData&) {
    const auto [undo_text, redo_text] = frame.context().undo_manager().GetUndoRedoStrings();
    if (undo_text) AppendCommandItem(menu, frame, *undo_text, "Undo the last change.", "undo");
    if (redo_text) AppendCommandItem(menu, frame, *redo_text, "Redo the last change that was undone.", "redo");

    const auto& entries = frame.closed_pages().GetEntries();
    if (entries.empty()) return;
    AppendSeparator(menu);
    wxMenu* closed = AppendSubmenu(menu, "closed pages");
    for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
        AppendMenuItem(closed, fmt::format("{} - {}", entry->tab->GetPageName(), entry->tab->GetPrettyStatus()),
                       "Restore this page.",
                       [&frame, key = entry->tab->GetPageKey()] { frame.notebook().UnclosePage(key); });
    }
    AppendSeparator(closed);
    AppendMenuItem(closed, "clear all", "Forget all closed pages.",
                   [&frame] { frame.closed_pages().DeleteAllClosedPages(); });
}

}  // namespace tarvel::client
