#pragma once

#include <cstddef>
#include <vector>

#include <wx/sizer.h>

// A panel's layout is one expression:
//
//     SetSizer(Column({
//         help_text,
//         WrapInGrid(this, {{"name: ", name_}, {"limit: ", limit_}}),
//         Row({Grow(path_), browse_button}),
//         Grow(list_),
//         ButtonRow({add_button, delete_button}),
//         {status_, FLAGS_CENTER},
//     }));

namespace tarvel::client {

// Proportion, border and placement. In a BetterBoxSizer (so in Column and Row) every one of them is valid in either
// direction; a stock wxBoxSizer asserts on an alignment along its own direction.
extern const wxSizerFlags FLAGS_NONE, FLAGS_SMALL_INDENT, FLAGS_BIG_INDENT, FLAGS_CENTER, FLAGS_EXPAND_PERPENDICULAR,
    FLAGS_EXPAND_BOTH_WAYS, FLAGS_EXPAND_DEPTH_ONLY, FLAGS_EXPAND_BOTH_WAYS_POLITE, FLAGS_EXPAND_BOTH_WAYS_SHY,
    FLAGS_SIZER_CENTER, FLAGS_EXPAND_SIZER_PERPENDICULAR, FLAGS_EXPAND_SIZER_BOTH_WAYS, FLAGS_EXPAND_SIZER_DEPTH_ONLY,
    FLAGS_BUTTON_SIZER, FLAGS_LONE_BUTTON, FLAGS_VCENTER, FLAGS_SIZER_VCENTER, FLAGS_VCENTER_EXPAND_DEPTH_ONLY;

// A window, such as a list, that would like to be higher than its minimum.
class ElasticHeight {
public:
    virtual ~ElasticHeight() = default;
    virtual int GetWantedHeight() const = 0;
};

// A box sizer whose minimum is the sum of its items' minimums, and which never gives an item less than its minimum.
// Spare height goes first to the elastic windows in it, at any depth, until they have what they want. Only the space
// beyond that is shared out by proportion.
class BetterBoxSizer : public wxBoxSizer {
public:
    using wxBoxSizer::wxBoxSizer;

    wxSize CalcMin() override;
    void RepositionChildren(const wxSize& min_size) override;

protected:
    wxSizerItem* DoInsert(size_t index, wxSizerItem* item) override;
};

// A window or a sizer, with or without flags. A null pointer is left out: `advanced ? button : nullptr`.
struct LayoutItem {
    LayoutItem(std::nullptr_t) {}
    LayoutItem(wxWindow* item) : window(item) {}
    LayoutItem(wxSizer* item) : sizer(item) {}
    LayoutItem(wxWindow* item, const wxSizerFlags& item_flags) : window(item), flags(item_flags), has_flags(true) {}
    LayoutItem(wxSizer* item, const wxSizerFlags& item_flags) : sizer(item), flags(item_flags), has_flags(true) {}

    wxWindow* window = nullptr;
    wxSizer* sizer = nullptr;
    wxSizerFlags flags;
    bool has_flags = false;
};
using LayoutItems = std::vector<LayoutItem>;

LayoutItem Grow(LayoutItem item, int proportion = 5);  // takes the spare space, in both directions
LayoutItem Stretch();                                  // empty space that grows
LayoutItem Gap(int pixels = 8);

BetterBoxSizer* Column(const LayoutItems& items = {});  // items without flags fill the width
BetterBoxSizer* Row(const LayoutItems& items = {});     // items without flags are centred vertically
LayoutItem ButtonRow(const LayoutItems& buttons);       // a row at the right edge of a column
BetterBoxSizer* EvenRow(const LayoutItems& items);      // a row whose items share the spare width

// Appends to a column or a row, with the same default flags.
void AddToSizer(wxBoxSizer* sizer, const LayoutItem& item);

}  // namespace tarvel::client
