#pragma once

#include <wx/gdicmn.h>

namespace tarvel::client {

// The room that the hover windows of a media viewer need to show all that they may show.
struct HoverContents {
    wxSize top;              // with all buttons in one row
    wxSize top_in_two_rows;  // narrower and higher
    wxSize ratings;
    wxSize decisions{0, 0};  // only the duplicate filter has them
};

// Where the hover windows lie on a canvas of some size. No two of them overlap, so every button can be reached: on its
// way there, the pointer opens no window that would cover it. An empty rectangle stands for a window without room, and
// one that needs less may be lower than its rectangle.
struct HoverLayout {
    HoverLayout(wxSize canvas, const HoverContents& contents);

    bool top_has_two_rows = false;
    wxRect top;
    wxRect tags;
    wxRect ratings;
    wxRect decisions;
};

}  // namespace tarvel::client
