#include "client/gui/widgets/toolkit/Layout.h"

#include <algorithm>

#include <wx/bookctrl.h>
#include <wx/scrolwin.h>

namespace tarvel::client {

namespace {

wxSizerFlags Padded(int proportion, int border = 2) {
    return wxSizerFlags(proportion).Border(wxALL, border);
}

// How much higher than its minimum the item would like to be.
int GetWantedExtraHeight(const wxSizerItem& item);

int GetWantedExtraHeight(const wxSizer& sizer) {
    const auto* box = dynamic_cast<const wxBoxSizer*>(&sizer);
    const bool is_column = box && box->IsVertical();
    int wanted = 0;
    for (const wxSizerItem* item : sizer.GetChildren()) {
        const int extra = GetWantedExtraHeight(*item);
        wanted = is_column ? wanted + extra : std::max(wanted, extra);
    }
    return wanted;
}

int GetWantedExtraHeight(const wxWindow& window) {
    if (const auto* elastic = dynamic_cast<const ElasticHeight*>(&window)) {
        return std::max(0, elastic->GetWantedHeight() - window.GetEffectiveMinSize().y);
    }
    if (const auto* book = dynamic_cast<const wxBookCtrlBase*>(&window)) {
        int wanted = 0;
        for (size_t i = 0; i < book->GetPageCount(); ++i) {
            wanted = std::max(wanted, GetWantedExtraHeight(*book->GetPage(i)));
        }
        return wanted;
    }
    const bool scrolls = dynamic_cast<const wxScrollHelper*>(&window);
    return window.GetSizer() && !scrolls ? GetWantedExtraHeight(*window.GetSizer()) : 0;
}

int GetWantedExtraHeight(const wxSizerItem& item) {
    if (!item.IsShown()) return 0;
    if (item.IsWindow()) return GetWantedExtraHeight(*item.GetWindow());
    return item.IsSizer() ? GetWantedExtraHeight(*item.GetSizer()) : 0;
}

}  // namespace

const wxSizerFlags FLAGS_NONE = wxSizerFlags(0);
const wxSizerFlags FLAGS_SMALL_INDENT = Padded(0);
const wxSizerFlags FLAGS_BIG_INDENT = Padded(0, 10);
const wxSizerFlags FLAGS_CENTER = Padded(0).Center();
const wxSizerFlags FLAGS_EXPAND_PERPENDICULAR = Padded(0).Expand();
const wxSizerFlags FLAGS_EXPAND_BOTH_WAYS = Padded(5).Expand();
const wxSizerFlags FLAGS_EXPAND_DEPTH_ONLY = Padded(5).CenterVertical();
const wxSizerFlags FLAGS_EXPAND_BOTH_WAYS_POLITE = Padded(3).Expand();
const wxSizerFlags FLAGS_EXPAND_BOTH_WAYS_SHY = Padded(1).Expand();
const wxSizerFlags FLAGS_SIZER_CENTER = wxSizerFlags(5).Center();
const wxSizerFlags FLAGS_EXPAND_SIZER_PERPENDICULAR = wxSizerFlags(0).Expand();
const wxSizerFlags FLAGS_EXPAND_SIZER_BOTH_WAYS = wxSizerFlags(5).Expand();
const wxSizerFlags FLAGS_EXPAND_SIZER_DEPTH_ONLY = wxSizerFlags(5).CenterVertical();
const wxSizerFlags FLAGS_BUTTON_SIZER = wxSizerFlags(0).Right();
const wxSizerFlags FLAGS_LONE_BUTTON = Padded(0).Right();
const wxSizerFlags FLAGS_VCENTER = Padded(0).CenterVertical();
const wxSizerFlags FLAGS_SIZER_VCENTER = wxSizerFlags(0).CenterVertical();
const wxSizerFlags FLAGS_VCENTER_EXPAND_DEPTH_ONLY = Padded(5).CenterVertical();

wxSize BetterBoxSizer::CalcMin() {
    int major = 0, minor = 0;
    for (wxSizerItem* item : m_children) {
        if (!item->IsShown()) continue;
        const wxSize size = item->CalcMin();
        major += GetSizeInMajorDir(size);
        minor = std::max(minor, GetSizeInMinorDir(size));
    }
    return SizeFromMajorMinor(major, minor);
}

void BetterBoxSizer::RepositionChildren(const wxSize&) {
    int total_proportion = 0, extra = GetSizeInMajorDir(m_size);
    for (wxSizerItem* item : m_children) {
        if (!item->IsShown()) continue;
        total_proportion += item->GetProportion();
        extra -= GetSizeInMajorDir(item->GetMinSizeWithBorder());
    }
    const int wanted = IsVertical() && extra > 0 ? GetWantedExtraHeight(*this) : 0;
    const int given = std::clamp(extra, 0, wanted);
    extra -= given;
    const int breadth = GetSizeInMinorDir(m_size);
    const int align_end = IsVertical() ? wxALIGN_RIGHT : wxALIGN_BOTTOM;
    const int align_centre = IsVertical() ? wxALIGN_CENTER_HORIZONTAL : wxALIGN_CENTER_VERTICAL;
    wxPoint position = m_position;
    for (wxSizerItem* item : m_children) {
        if (!item->IsShown()) continue;
        const wxSize minimum = item->GetMinSizeWithBorder();
        int major = GetSizeInMajorDir(minimum);
        if (wanted > 0) major += GetWantedExtraHeight(*item) * given / wanted;
        if (extra > 0 && total_proportion > 0) major += item->GetProportion() * extra / total_proportion;
        const int minor = (item->GetFlag() & wxEXPAND) ? breadth : GetSizeInMinorDir(minimum);
        wxPoint origin = position;
        if (item->GetFlag() & align_end) {
            PosInMinorDir(origin) += std::max(0, breadth - minor);
        } else if (item->GetFlag() & align_centre) {
            PosInMinorDir(origin) += std::max(0, breadth - minor) / 2;
        }
        item->SetDimension(origin, SizeFromMajorMinor(major, minor));
        PosInMajorDir(position) += major;
    }
}

wxSizerItem* BetterBoxSizer::DoInsert(size_t index, wxSizerItem* item) {
    // Skips wxBoxSizer's assertions: an alignment that has no effect is ignored here.
    return wxSizer::DoInsert(index, item);  // NOLINT(bugprone-parent-virtual-call)
}

LayoutItem Grow(LayoutItem item, int proportion) {
    item.flags = item.window ? Padded(proportion).Expand() : wxSizerFlags(proportion).Expand();
    item.has_flags = true;
    return item;
}

LayoutItem Stretch() {
    return Grow(Gap(0));
}

LayoutItem Gap(int pixels) {
    auto* sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(pixels, pixels);
    return {sizer, FLAGS_NONE};
}

void AddToSizer(wxBoxSizer* sizer, const LayoutItem& item) {
    const bool vertical = sizer->IsVertical();
    if (item.window) {
        sizer->Add(item.window, item.has_flags ? item.flags : vertical ? FLAGS_EXPAND_PERPENDICULAR : FLAGS_VCENTER);
    } else if (item.sizer) {
        sizer->Add(item.sizer, item.has_flags ? item.flags
                               : vertical     ? FLAGS_EXPAND_SIZER_PERPENDICULAR
                                              : FLAGS_SIZER_VCENTER);
    }
}

BetterBoxSizer* Column(const LayoutItems& items) {
    auto* sizer = new BetterBoxSizer(wxVERTICAL);
    for (const LayoutItem& item : items) AddToSizer(sizer, item);
    return sizer;
}

BetterBoxSizer* Row(const LayoutItems& items) {
    auto* sizer = new BetterBoxSizer(wxHORIZONTAL);
    for (const LayoutItem& item : items) AddToSizer(sizer, item);
    return sizer;
}

LayoutItem ButtonRow(const LayoutItems& buttons) {
    return {Row(buttons), FLAGS_BUTTON_SIZER};
}

BetterBoxSizer* EvenRow(const LayoutItems& items) {
    auto* sizer = Row();
    for (const LayoutItem& item : items) AddToSizer(sizer, item.has_flags ? item : Grow(item));
    return sizer;
}

}  // namespace tarvel::client
