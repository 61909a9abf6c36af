#include "client/gui/widgets/lists/EditableListBoxes.h"

#include <algorithm>

#include <gtk/gtk.h>
#include <wx/listbox.h>

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/toolkit/RowActivation.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

// The toolkit cuts a long line without a sign that it goes on. The tooltip has all of it.
void EllipsizeLines(wxListBox* box) {
    auto* view = GTK_TREE_VIEW(gtk_bin_get_child(GTK_BIN(box->GetHandle())));
    GList* cells = gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(gtk_tree_view_get_column(view, 0)));
    for (const GList* cell = cells; cell; cell = cell->next) {
        if (GTK_IS_CELL_RENDERER_TEXT(cell->data)) g_object_set(cell->data, "ellipsize", PANGO_ELLIPSIZE_END, nullptr);
    }
    g_list_free(cells);
    box->Bind(wxEVT_MOTION, [box](wxMouseEvent& event) {
        event.Skip();
        const int row = box->HitTest(event.GetPosition());
        const wxString line = row == wxNOT_FOUND ? wxString() : box->GetString(row);
        const wxString text = box->GetTextExtent(line).x < box->GetClientSize().x ? wxString() : line;
        if (text != box->GetToolTipText()) SetToolTipText(box, FromWx(text));
    });
}

}  // namespace

EditableListBoxBase::EditableListBoxBase(wxWindow* parent, int height_in_rows, bool single_selection)
    : wxPanel(parent) {
    box_ = new wxListBox(this, wxID_ANY, wxDefaultPosition, wxDefaultSize, 0, nullptr,
                         (single_selection ? wxLB_SINGLE : wxLB_EXTENDED) | wxLB_HSCROLL);
    EllipsizeLines(box_);
    box_->SetMinSize(ConvertTextToPixels(box_, {20, std::max(height_in_rows, 3) * 5 / 4}));
    box_->Bind(wxEVT_LISTBOX, [this](wxCommandEvent& event) {
        event.Skip();
        UpdateButtons();
    });

    list_row_ = Row({Grow(box_)});
    button_row_ = Row();
    SetSizer(Column({Grow(list_row_), {button_row_, FLAGS_BUTTON_SIZER}}));
}

size_t EditableListBoxBase::GetCount() const {
    return box_->GetCount();
}

// ---- buttons

wxWindow* EditableListBoxBase::OnlyOnSelection(wxWindow* button) {
    selection_buttons_.push_back(button);
    UpdateButtons();
    return button;
}

void EditableListBoxBase::AddToButtonRow(wxWindow* button) {
    AddToSizer(button_row_, button);
}

void EditableListBoxBase::AddSeparator() {
    AddToSizer(button_row_, Gap(20));
}

void EditableListBoxBase::MakeEditButton() {
    AddToButtonRow(OnlyOnSelection(new BetterButton(this, "edit", [this] { EditSelected(); })));
    OnRowActivated(box_, [this] { EditSelected(); });
}

void EditableListBoxBase::MakeAddEditDeleteButtons() {
    AddToButtonRow(new BetterButton(this, "add", [this] { Add(); }));
    MakeEditButton();
    AddToButtonRow(OnlyOnSelection(new BetterButton(this, "delete", [this] { DeleteSelected(); })));
}

void EditableListBoxBase::MakeQueueButtons(bool can_add, bool can_edit) {
    AddToSizer(list_row_, Column({
                              OnlyOnSelection(new BetterButton(this, "↑", [this] { MoveSelected(-1); })),
                              OnlyOnSelection(new BetterButton(this, "X", [this] { DeleteSelected(); })),
                              OnlyOnSelection(new BetterButton(this, "↓", [this] { MoveSelected(1); })),
                          }));
    if (can_add) AddToButtonRow(new BetterButton(this, "add", [this] { Add(); }));
    if (can_edit) MakeEditButton();
}

void EditableListBoxBase::AddDefaultsMenuButton(std::function<DefaultAdders()> get_defaults) {
    AddToButtonRow(new MenuButton(this, "add defaults", GetDefaultsMenuItems(this, std::move(get_defaults), [] {})));
}

void EditableListBoxBase::AddExchangeButtons(std::vector<ObjectExchange::Importer> importers,
                                             std::function<ObjectExchange::Objects()> get_selected) {
    exchange_ = std::make_unique<ObjectExchange>(this, std::move(importers), std::move(get_selected), [] {});
    exchange_->SetBadPayloadMessage("I could not understand what was encoded in the png!");
    AddToButtonRow(OnlyOnSelection(new MenuButton(this, "export", exchange_->GetExportMenuItems())));
    AddToButtonRow(new MenuButton(this, "import", exchange_->GetImportMenuItems("from pngs")));
    AddToButtonRow(OnlyOnSelection(new BetterButton(this, "duplicate", [this] { exchange_->Duplicate(); })));
}

void EditableListBoxBase::UpdateButtons() {
    const bool has_selection = !GetSelectedIndices().empty();
    for (wxWindow* button : selection_buttons_) button->Enable(has_selection);
}

// ---- rows

std::vector<size_t> EditableListBoxBase::GetSelectedIndices() const {
    wxArrayInt selections;
    box_->GetSelections(selections);
    std::vector<size_t> indices(selections.begin(), selections.end());
    std::ranges::sort(indices);
    return indices;
}

void EditableListBoxBase::AppendLine(const std::string& text) {
    box_->Append(ToWx(RemoveNewlines(text)));
    Changed();
}

void EditableListBoxBase::SetLine(size_t index, const std::string& text) {
    box_->SetString(static_cast<unsigned>(index), ToWx(RemoveNewlines(text)));
    Changed();
}

void EditableListBoxBase::DeleteRow(size_t index) {
    EraseObject(index);
    box_->Delete(static_cast<unsigned>(index));
    UpdateButtons();
    Changed();
}

void EditableListBoxBase::SelectOnly(size_t index) {
    box_->DeselectAll();
    box_->SetSelection(static_cast<int>(index));
    box_->EnsureVisible(static_cast<int>(index));
    UpdateButtons();
}

void EditableListBoxBase::Changed() {
    if (std::exchange(change_queued_, true)) return;
    CallAfter([this] {
        change_queued_ = false;
        wxCommandEvent event(EVT_LIST_BOX, GetId());
        event.SetEventObject(this);
        ProcessWindowEvent(event);
    });
}

void EditableListBoxBase::OnChange(std::function<void()> callback) {
    Bind(EVT_LIST_BOX, [callback = std::move(callback)](wxCommandEvent& event) {
        event.Skip();
        callback();
    });
}

// ---- commands

void EditableListBoxBase::Add() {
    RunUnlessVetoed(this, [this] { AddObject(); });
}

void EditableListBoxBase::EditSelected() {
    RunUnlessVetoed(this, [this] {
        for (size_t index : GetSelectedIndices()) {
            if (index >= GetCount() || !EditObject(index)) break;
        }
    });
}

bool EditableListBoxBase::ConfirmDelete() {
    return ConfirmRemoval(this, GetSelectedIndices().size());
}

void EditableListBoxBase::DeleteSelected() {
    if (GetSelectedIndices().empty() || !ConfirmDelete()) return;
    const std::vector<size_t> indices = GetSelectedIndices();
    for (auto index = indices.rbegin(); index != indices.rend(); ++index) DeleteRow(*index);
}

void EditableListBoxBase::MoveSelected(int direction) {
    std::vector<size_t> indices = GetSelectedIndices();
    if (direction > 0) std::ranges::reverse(indices);
    for (size_t index : indices) {
        const int from = static_cast<int>(index);
        const int to = from + direction;
        if (to < 0 || to >= static_cast<int>(GetCount()) || box_->IsSelected(to)) continue;
        SwapObjects(index, static_cast<size_t>(to));
        const wxString moved = box_->GetString(from);
        box_->SetString(from, box_->GetString(to));
        box_->SetString(to, moved);
        box_->Deselect(from);
        box_->SetSelection(to);
    }
    Changed();
}

}  // namespace tarvel::client
