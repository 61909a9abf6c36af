#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include <wx/wx.h>

// Finding and using controls as a user would, without the cost of real input events. What is not found, or is disabled,
// throws, which fails the test.

namespace tarvel::test {

// The shown descendants of a type, in the order in which they were made. Other top-level windows are left out.
template <class T>
std::vector<T*> FindAll(wxWindow& root) {
    std::vector<T*> found;
    for (wxWindow* child : root.GetChildren()) {
        if (!child->IsShown() || child->IsTopLevel()) continue;
        if (auto* match = dynamic_cast<T*>(child)) found.push_back(match);
        for (T* below : FindAll<T>(*child)) found.push_back(below);
    }
    return found;
}
template <class T>
T& Find(wxWindow& root, size_t index = 0) {
    auto found = FindAll<T>(root);
    if (index >= found.size()) throw std::runtime_error(std::string("No such window: ") + typeid(T).name());
    return *found[index];
}

// The shown control with this label, or else with this tooltip.
wxControl& FindControl(wxWindow& root, const std::string& label);

// The shown top-level window with this title, or null.
wxTopLevelWindow* FindTopLevelWindow(const std::string& title);

// The title and the labels of all shown controls, a line each, with the line breaks of wrapped labels as blanks.
std::string GetTexts(wxWindow& root);

// Waits until the window shows this text.
void WaitForText(wxWindow& root, const std::string& text);

// Presses a button, flips a check box or picks a radio button.
void Click(wxControl& control);
void Click(wxWindow& root, const std::string& label);  // waits for a moment if it is disabled

void Choose(wxChoice& choice, const std::string& label);

// Sends a key (a wxKeyCode or an upper-case letter) as wxEVT_CHAR_HOOK and, if nobody takes it, as wxEVT_KEY_DOWN.
// Enter in a text box then gives wxEVT_TEXT_ENTER. It types nothing: use SetValue for that.
void PressKey(wxWindow& window, int key, int modifiers = wxMOD_NONE);

// Sends a mouse event, such as wxEVT_LEFT_DOWN, at a position in the window.
void SendMouseEvent(wxWindow& window, wxEventType type, wxPoint position = {}, int modifiers = wxMOD_NONE);

// ---- menus. A path is the labels of the submenus and then of the item.

std::vector<std::string> GetMenuLabels(const wxMenu& menu);                          // "-" for a separator
wxMenuItem* FindMenuItem(const wxMenu& menu, const std::vector<std::string>& path);  // null if it is not there
void ChooseMenuItem(wxMenu& menu, const std::vector<std::string>& path);

}  // namespace tarvel::test
