#include "client/gui/widgets/questions/SelectFromListPanels.h"

#include <algorithm>
#include <numeric>

#include <gtk/gtk.h>
#include <wx/listbox.h>

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/toolkit/RowActivation.h"
#include "foundation/base/Clock.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr double TYPING_PAUSE = 2;  // seconds, after which the next letter begins another row's name

}  // namespace

EditSelectFromListPanel::EditSelectFromListPanel(wxWindow* parent, const std::vector<std::string>& labels,
                                                 std::optional<size_t> index_to_select, bool sort)
    : ChoicePanel(parent), row_indices_(labels.size()), list_(new wxListBox(this, wxID_ANY)) {
    std::iota(row_indices_.begin(), row_indices_.end(), 0);
    if (sort)
        std::ranges::sort(row_indices_, {},
                          [&](size_t index) { return std::pair<std::string_view, size_t>(labels[index], index); });

    wxArrayString rows;
    size_t longest = 0;
    for (size_t index : row_indices_) {
        rows.push_back(ToWx(labels[index]));
        longest = std::max(longest, rows.back().length());
    }
    list_->Set(rows);
    const auto selected = std::ranges::find(row_indices_, index_to_select.value_or(labels.size()));
    if (!labels.empty())
        list_->SetSelection(selected == row_indices_.end() ? 0 : static_cast<int>(selected - row_indices_.begin()));
    list_->SetMinSize({ConvertTextToPixelWidth(list_, static_cast<int>(std::clamp<size_t>(longest + 4, 30, 80))),
                       static_cast<int>(std::clamp<size_t>(labels.size(), 5, 20)) * (list_->GetCharHeight() + 6) + 8});

    OnRowActivated(list_, [this] { OKParent(); });
    list_->Bind(wxEVT_CHAR, &EditSelectFromListPanel::EventChar, this);
    SetSizer(Column({Grow(list_)}));
    SetFocusLater(list_);
}

// Letters select the next row that begins with them. The toolkit's list box ignores them, and a blank among them would
// take the row that was selected before.
void EditSelectFromListPanel::EventChar(wxKeyEvent& event) {
    const wxChar letter = event.GetUnicodeKey();
    if (letter < ' ' || letter == WXK_DELETE || event.ControlDown() || event.AltDown() ||
        (letter == ' ' && typed_.empty())) {
        return event.Skip();
    }
    const double now = GetUptime();
    const double pause = now - std::exchange(typed_at_, now);
    if (letter != ' ' && pause > TYPING_PAUSE) typed_.clear();
    typed_ += ToLower(FromWx(wxString(letter)));

    const auto count = static_cast<int>(list_->GetCount());
    for (int i = 0, first = std::max(list_->GetSelection(), 0); i < count; ++i) {
        const int row = (first + i) % count;
        if (!ToLower(FromWx(list_->GetString(static_cast<unsigned>(row)))).starts_with(typed_)) continue;
        // Unlike SetSelection, this also moves the row from which the arrow keys go on.
        GtkTreePath* path = gtk_tree_path_new_from_indices(row, -1);
        gtk_tree_view_set_cursor(GTK_TREE_VIEW(gtk_bin_get_child(GTK_BIN(list_->GetHandle()))), path, nullptr, false);
        gtk_tree_path_free(path);
        return;
    }
}

size_t EditSelectFromListPanel::GetValue() {
    const int row = list_->GetSelection();
    if (row == wxNOT_FOUND) throw VetoException("Nothing is selected!");
    return row_indices_[static_cast<size_t>(row)];
}

EditSelectFromListButtonsPanel::EditSelectFromListButtonsPanel(
    wxWindow* parent, const std::vector<std::pair<std::string, std::string>>& labels_and_tooltips)
    : ChoicePanel(parent) {
    auto* column = Column();
    for (size_t index = 0; index < labels_and_tooltips.size(); ++index) {
        const auto& [label, tooltip] = labels_and_tooltips[index];
        auto* button = new BetterButton(this, label, [this, index] {
            pressed_ = index;
            OKParent();
        });
        SetMinSizeInCharacters(button, 30);
        AddToSizer(column, WithToolTip(button, tooltip));
        if (index == 0) SetFocusLater(button);
    }
    SetSizer(column);
}

size_t EditSelectFromListButtonsPanel::GetValue() {
    if (!pressed_) throw VetoException();
    return *pressed_;
}

}  // namespace tarvel::client
