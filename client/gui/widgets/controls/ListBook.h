#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include <wx/listbox.h>
#include <wx/panel.h>

namespace tarvel::client {

// A sorted list of names beside the page of the selected name. Pages are children of the book. A change of page sends
// wxEVT_NOTEBOOK_PAGE_CHANGING, which may be vetoed, and later wxEVT_NOTEBOOK_PAGE_CHANGED.
class ListBook : public wxPanel {
public:
    using MakePage = std::function<wxWindow*(wxWindow* parent)>;

    explicit ListBook(wxWindow* parent);

    // Both throw NameException for a key that is there. The first page is selected.
    void AddPage(std::string display_name, std::string key, wxWindow* page, bool select = false);
    void AddPageArgs(std::string display_name, std::string key, MakePage make_page);  // made when first needed

    void DeleteAllPages();
    void DeleteCurrentPage();

    std::optional<std::string> GetCurrentKey() const { return current_key_; }
    wxWindow* GetCurrentPage() const;               // null when there is none
    std::vector<wxWindow*> GetActivePages() const;  // those that have been made
    wxWindow* GetPage(const std::string& key);      // throws NameException for an unknown key
    size_t GetPageCount() const { return entries_.size(); }
    bool KeyExists(const std::string& key) const { return FindRow(key) != wxNOT_FOUND; }

    void Select(const std::string& key);
    void SelectPage(wxWindow* page);
    void SelectDown();  // both wrap around
    void SelectUp();

private:
    struct Entry {
        std::string display_name;
        std::string key;
        wxWindow* page;
        MakePage make_page;
    };

    void Insert(Entry entry, bool select);
    int FindRow(const std::optional<std::string>& key) const;
    wxWindow* Activate(int row);
    void RequestRow(int row);
    void ShowRow(int row);

    std::vector<Entry> entries_;  // in the order of the list
    std::optional<std::string> current_key_;
    wxListBox* list_;
    wxPanel* empty_panel_;
    wxSizer* page_area_;
};

}  // namespace tarvel::client
