#include "client/gui/widgets/controls/ListBook.h"

#include <algorithm>

#include <wx/notebook.h>

#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/Geometry.h"
#include "foundation/base/Exceptions.h"

namespace tarvel::client {

ListBook::ListBook(wxWindow* parent)
    : wxPanel(parent),
      list_(new wxListBox(this, wxID_ANY)),
      empty_panel_(new wxPanel(this)),
      page_area_(Column({Grow(empty_panel_)})) {
    SetSizer(Row({{list_, FLAGS_EXPAND_PERPENDICULAR}, Grow(page_area_)}));
    list_->Bind(wxEVT_LISTBOX, [this](wxCommandEvent&) { RequestRow(list_->GetSelection()); });
}

void ListBook::AddPage(std::string display_name, std::string key, wxWindow* page, bool select) {
    Insert({std::move(display_name), std::move(key), page, {}}, select);
}

void ListBook::AddPageArgs(std::string display_name, std::string key, MakePage make_page) {
    Insert({std::move(display_name), std::move(key), nullptr, std::move(make_page)}, false);
}

void ListBook::Insert(Entry entry, bool select) {
    if (KeyExists(entry.key)) throw NameException("That entry already exists!");
    if (entry.page) {
        entry.page->Hide();
        page_area_->Add(entry.page, FLAGS_EXPAND_BOTH_WAYS);
    }
    const auto place = std::ranges::upper_bound(entries_, entry.display_name, {}, &Entry::display_name);
    const int row = static_cast<int>(place - entries_.begin());
    const wxString name = ToWx(entry.display_name);
    entries_.insert(place, std::move(entry));
    list_->Insert(name, static_cast<unsigned>(row));

    // The list shows all names, up to a screenful.
    const int width = std::min(list_->GetTextExtent(name).x + 32, ConvertTextToPixelWidth(this, 40));
    const int rows = std::clamp(static_cast<int>(entries_.size()), 3, 24);
    list_->SetMinSize({std::max(list_->GetMinWidth(), width), rows * (list_->GetCharHeight() + 6) + 8});

    if (select || entries_.size() == 1) ShowRow(row);
}

int ListBook::FindRow(const std::optional<std::string>& key) const {
    auto found = std::ranges::find_if(entries_, [&](const Entry& entry) { return entry.key == key; });
    return found == entries_.end() ? wxNOT_FOUND : static_cast<int>(found - entries_.begin());
}

wxWindow* ListBook::Activate(int row) {
    if (!entries_[row].page) {
        wxWindow* page = entries_[row].make_page(this);
        page->Hide();
        page_area_->Add(page, FLAGS_EXPAND_BOTH_WAYS);
        entries_[row].page = page;
    }
    return entries_[row].page;
}

void ListBook::RequestRow(int row) {
    const int old_row = FindRow(current_key_);
    if (row == old_row) return;
    wxBookCtrlEvent event(wxEVT_NOTEBOOK_PAGE_CHANGING, GetId(), row, old_row);
    event.SetEventObject(this);
    if (row != wxNOT_FOUND) ProcessWindowEvent(event);
    if (row != wxNOT_FOUND && event.IsAllowed()) {
        ShowRow(row);
    } else {
        list_->SetSelection(old_row);
    }
}

void ListBook::ShowRow(int row) {
    wxWindow* page = row == wxNOT_FOUND ? empty_panel_ : Activate(row);
    const int old_row = FindRow(current_key_);
    (old_row == wxNOT_FOUND ? empty_panel_ : entries_[old_row].page)->Hide();
    current_key_ = row == wxNOT_FOUND ? std::nullopt : std::optional(entries_[row].key);
    list_->SetSelection(row);
    page->Show();
    if (IsShownOnScreen()) Layout();
    PostSizeChangedEvent(this);

    auto* event = new wxBookCtrlEvent(wxEVT_NOTEBOOK_PAGE_CHANGED, GetId(), row, old_row);
    event->SetEventObject(this);
    wxQueueEvent(this, event);
}

void ListBook::DeleteAllPages() {
    ShowRow(wxNOT_FOUND);
    for (wxWindow* page : GetActivePages()) page->Destroy();
    entries_.clear();
    list_->Clear();
}

void ListBook::DeleteCurrentPage() {
    const int row = FindRow(current_key_);
    if (row == wxNOT_FOUND) return;
    ShowRow(row + 1 < static_cast<int>(entries_.size()) ? row + 1 : row - 1);
    entries_[row].page->Destroy();
    entries_.erase(entries_.begin() + row);
    list_->Delete(static_cast<unsigned>(row));
}

wxWindow* ListBook::GetCurrentPage() const {
    const int row = FindRow(current_key_);
    return row == wxNOT_FOUND ? nullptr : entries_[row].page;
}

std::vector<wxWindow*> ListBook::GetActivePages() const {
    std::vector<wxWindow*> pages;
    for (const Entry& entry : entries_) {
        if (entry.page) pages.push_back(entry.page);
    }
    return pages;
}

wxWindow* ListBook::GetPage(const std::string& key) {
    const int row = FindRow(key);
    if (row == wxNOT_FOUND) throw NameException("That page not found!");
    return Activate(row);
}

void ListBook::Select(const std::string& key) {
    RequestRow(FindRow(key));
}

void ListBook::SelectPage(wxWindow* page) {
    auto found = std::ranges::find(entries_, page, &Entry::page);
    if (page && found != entries_.end()) ShowRow(static_cast<int>(found - entries_.begin()));
}

void ListBook::SelectDown() {
    if (current_key_) ShowRow((FindRow(current_key_) + 1) % static_cast<int>(entries_.size()));
}

void ListBook::SelectUp() {
    const int count = static_cast<int>(entries_.size());
    if (current_key_) ShowRow((FindRow(current_key_) + count - 1) % count);
}

}  // namespace tarvel::client
