#pragma once

#include <filesystem>
#include <string>

#include <wx/gdicmn.h>

class wxWindow;

// For tests of what a window really shows.

namespace tarvel::test {

// The colour on the screen at a point of the window's client area, as 0xRRGGBB.
unsigned GetPixel(wxWindow& window, wxPoint position);
// Waits until the pixel has this colour, give or take `tolerance` in each channel; fails the test if it does not.
bool WaitForPixel(wxWindow& window, wxPoint position, unsigned colour, int tolerance = 8);

// Has ffmpeg write a file from a filter graph, such as "color=red:s=64x48", with these output options.
std::filesystem::path MakeWithFFMPEG(const std::filesystem::path& path, const std::string& graph,
                                     const std::string& options);

}  // namespace tarvel::test
