#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <wx/notebook.h>
#include <wx/panel.h>

#include "client/core/display/Colour.h"
#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

struct GridRow {
    std::string label;
    LayoutItem control;  // null leaves the row out
};

// Labels in one column, as wide in all StaticBoxes of a page, and their controls in another. All but numbers fill the
// spare width, or with expand_text the labels do. A label gets its control's tooltip. Grow also takes spare height.
wxSizer* WrapInGrid(wxWindow* parent, const std::vector<GridRow>& rows, bool expand_text = false);

// A label, and a control that fills the rest of the row.
wxSizer* WrapInText(LayoutItem control, wxWindow* parent, std::string_view text,
                    std::optional<Colour> colour = std::nullopt);

// A framed column under a bold title. Its controls are made with the box as their parent:
//
//     auto* box = new StaticBox(this, "limits");
//     limit_ = new SpinCtrl(box, 1, 100, 20);
//     box->Add({WrapInGrid(box, {{"files: ", limit_}}), Grow(list_)});
class StaticBox : public wxPanel {
public:
    StaticBox(wxWindow* parent, std::string_view title);

    void Add(wxWindow* window) { AddToSizer(column_, window); }
    void Add(wxSizer* sizer) { AddToSizer(column_, sizer); }
    void Add(wxWindow* window, const wxSizerFlags& flags) { AddToSizer(column_, {window, flags}); }
    void Add(wxSizer* sizer, const wxSizerFlags& flags) { AddToSizer(column_, {sizer, flags}); }
    void Add(const LayoutItem& item) { AddToSizer(column_, item); }
    void Add(std::initializer_list<LayoutItem> items);

private:
    class BetterStaticText* title_;
    BetterBoxSizer* column_;
};

// A click on the tab that is open leaves the focus where it was.
class BetterNotebook : public wxNotebook {
public:
    explicit BetterNotebook(wxWindow* parent, long style = 0);

    // Adds a page whose name may be any text, and returns it.
    template <class Page>
    Page* AppendPage(Page* page, std::string_view name, bool select = false) {
        DoAppendPage(page, name, select);
        return page;
    }

    std::vector<wxWindow*> GetPages() const;
    void SelectLeft();  // both wrap around
    void SelectRight();
    void SelectPage(wxWindow* page);

private:
    void DoAppendPage(wxWindow* page, std::string_view name, bool select);
    wxSize DoGetBestSize() const override;
    void EventLeftDown(wxMouseEvent& event);
};

}  // namespace tarvel::client
