#pragma once

#include <wx/colour.h>
#include <wx/window.h>

#include "client/core/display/Colour.h"

namespace tarvel::client {

inline constexpr Colour COLOUR_LIGHT_SELECTED{235, 248, 255};
inline constexpr Colour COLOUR_SELECTED{217, 242, 255};
inline constexpr Colour COLOUR_SELECTED_DARK{1, 17, 26};
inline constexpr Colour COLOUR_UNSELECTED{223, 227, 230};
inline constexpr Colour COLOUR_MESSAGE{230, 246, 255};

// Text colours. Set them with SetTextColour or WithColour.
inline constexpr Colour COLOUR_GREEN{0, 128, 0};  // accept, commit, valid
inline constexpr Colour COLOUR_RED{128, 0, 0};    // cancel, forget, delete, invalid
inline constexpr Colour COLOUR_BLUE{0, 0, 128};   // hints

wxColour ToWx(const Colour& colour);
Colour FromWx(const wxColour& colour);

// A fixed text colour, lightened when the desktop's theme is dark.
wxColour GetReadableTextColour(const Colour& colour);
void SetTextColour(wxWindow* window, const Colour& colour);  // uses GetReadableTextColour
// Sets the background together with a text colour that is readable on it.
void SetBackgroundAndTextColour(wxWindow* window, const Colour& background);

template <class Window>
Window* WithColour(Window* window, const Colour& text_colour) {
    SetTextColour(window, text_colour);
    return window;
}

}  // namespace tarvel::client
