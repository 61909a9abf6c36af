#pragma once

#include <optional>
#include <utility>

#include <wx/toplevel.h>

#include "client/core/options/OptionNames.h"

// Sizes and positions of top-level windows (TLWs), remembered in the options under a frame key. A "display" is a
// monitor without its task bars. GUI thread only.

namespace tarvel::client {

inline constexpr int CHILD_POSITION_PADDING = 24;
inline constexpr int FUZZY_PADDING = 15;
inline constexpr int MAX_MINIMUM_TLW_SIZE = 240;

wxPoint GetDisplayPosition(wxWindow* window);
wxSize GetDisplaySize(wxWindow* window);
bool MouseIsOnMyDisplay(wxWindow* window);

wxPoint GetSafePosition(wxPoint position);  // wxDefaultPosition when it is on no display
// Per axis the minimum for gravity -1, else that fraction of the parent's top-level window; at most the display.
wxSize GetSafeSize(wxWindow* window, wxSize min_size, std::pair<double, double> gravity);

// Call before the window is shown, and after it has its menu bar and status bar. The content size defaults to the
// minimum of the window's sizer.
void SetInitialTLWSizeAndPosition(wxTopLevelWindow* window, FrameName frame_key,
                                  std::optional<wxSize> content_size = std::nullopt);
// The same for a record that is not stored. The offset from the parent is that of the position TOP_LEFT.
void PlaceTLW(wxTopLevelWindow* window, const FrameLocation& record, wxSize content_size, int parent_offset);
void SaveTLWSizeAndPosition(wxTopLevelWindow* window, FrameName frame_key);
void ExpandTLWIfPossible(wxTopLevelWindow* window, FrameName frame_key, wxSize desired_size_delta);
void SlideOffScreenTLWUpAndLeft(wxTopLevelWindow* window);

// Both rise from a panel to its dialog or frame.
wxDECLARE_EVENT(EVT_OK, wxCommandEvent);            // close as if OK were pressed
wxDECLARE_EVENT(EVT_SIZE_CHANGED, wxCommandEvent);  // the content may have grown

// Call after showing, hiding or relabelling controls: the panel is laid out again, and its window grows if it must.
void PostSizeChangedEvent(wxWindow* window);

}  // namespace tarvel::client
