#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include <wx/window.h>

class wxBitmapButton;
class wxBookCtrlBase;
class wxTopLevelWindow;

// Small questions about windows, focus and sizes. GUI thread only. "TLP" is a window's top-level parent.

namespace tarvel::client {

inline constexpr double MAGIC_TEXT_PADDING = 1.1;
inline constexpr bool CAN_HIDE_MOUSE = true;

wxSize ConvertTextToPixels(const wxWindow* window, wxSize columns_and_rows);
int ConvertTextToPixelWidth(const wxWindow* window, int columns);
// Sets the minimum size in characters, but never below what the control needs. -1 leaves that axis alone.
void SetMinSizeInCharacters(wxWindow* window, int columns, int rows = -1);

wxPoint ClientToScreen(wxWindow* window, wxPoint position);  // (50, 50) while the window is not shown

wxWindow* GetTLP(wxWindow* window);  // the window itself when it is top-level; null for null
wxWindow* GetFocusTLP();
std::vector<wxWindow*> GetTLPParents(wxWindow* window);  // the parents of its TLP, nearest first
wxWindow* GetXYTopTLP(wxPoint screen_position);          // the most deeply nested one there, or null
bool IsWXAncestor(wxWindow* child, wxWindow* ancestor, bool through_tlws = false);
bool TLPHasFocus(wxWindow* window);
bool WindowHasFocus(wxWindow* window);
bool WindowOrAnyTLPChildHasFocus(wxWindow* window);
bool WindowOrSameTLPChildHasFocus(wxWindow* window);
bool IsInModalDialog(wxWindow* window);

// The index of the tab at a point, its padding included, or wxNOT_FOUND.
int NotebookScreenToHitTest(wxBookCtrlBase* notebook, wxPoint screen_position);

void SetBitmapButtonBitmap(wxBitmapButton* button, const wxBitmap& bitmap);  // only when it is another one

// Expires when the window is destroyed: publisher.sub(topic, GetWindowToken(this), [this] { … }).
std::weak_ptr<const void> GetWindowToken(wxWindow* window);

// Makes the window own an object, which is then destroyed with it, on the GUI thread.
void KeepWithWindow(wxWindow* window, std::shared_ptr<void> object);

// Gives the window the focus once the dialog that is being built is shown.
void SetFocusLater(wxWindow* window);

// The mouse wheel changes the control only while it has the focus; otherwise it scrolls the panel around it.
void IgnoreWheelUnlessFocused(wxWindow* control);

// Sets the tooltip on a window and on its children that have none of their own. An empty text removes it.
void SetToolTipText(wxWindow* window, std::string_view text);
template <class Window>
Window* WithToolTip(Window* window, std::string_view text) {
    SetToolTipText(window, text);
    return window;
}

// GTK has the display fill a window with black until it is first painted, and KDE shows that under Wayland. After this
// call the display fills it with its background colour. Our dialogs and frames do so by themselves.
void FillUntilPainted(wxTopLevelWindow* window);

// GTK paints a window that does not take the focus as one in the background: grey on grey. After this call it does not.
// For windows that have yet to be shown.
void PaintAsActive(wxTopLevelWindow* window);

// The toolkit hears from the display that a window has appeared, and then takes it for shown even if it has been hidden
// since. Whoever asks IsShown() first would never show it again. After this call, IsShown() stays right. For windows
// that come and go by themselves.
void KeepShownStateRight(wxTopLevelWindow* window);

}  // namespace tarvel::client
