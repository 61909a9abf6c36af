#pragma once

#include <optional>
#include <utility>

#include <wx/gdicmn.h>

namespace tarvel::client {

class ClientOptions;
struct LegacyOptions;

// The geometry of a thumbnail grid in a window of some size. Positions are virtual: they count from the top of the
// first row. A canvas page is a few rows that are drawn into one bitmap.
class GridLayout {
public:
    GridLayout(const ClientOptions& options, const LegacyOptions& legacy_options, wxSize client_size);

    wxSize GetClientSize() const { return client_size_; }
    int GetNumColumns() const { return columns_; }
    int GetRowsPerPage() const { return rows_per_page_; }
    int GetPageHeight() const { return rows_per_page_ * span_.y; }
    int GetScrollUnit() const { return scroll_unit_; }
    bool HasSamePages(const GridLayout& other) const;  // a canvas page of one is right for the other

    wxRect GetTileRect(size_t index) const;
    int GetPageIndex(size_t index) const { return static_cast<int>(index / GetPageCapacity()); }
    std::pair<size_t, size_t> GetPageRange(int page_index, size_t num_entries) const;  // [begin, end)
    std::optional<size_t> HitTest(wxPoint position, size_t num_entries) const;         // margins hit nothing

    int GetVirtualHeight(size_t num_entries) const;
    // View starts are in scroll units.
    int ClampViewStart(int view_start, size_t num_entries) const;
    int GetViewStartShowing(size_t index, int view_start) const;  // the same one if the tile shows well enough

private:
    size_t GetPageCapacity() const { return static_cast<size_t>(columns_) * static_cast<size_t>(rows_per_page_); }

    wxSize client_size_;
    int margin_;
    wxSize span_;
    int columns_;
    int rows_per_page_;
    int scroll_unit_;
    double visible_fraction_;
};

}  // namespace tarvel::client
