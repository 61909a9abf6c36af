#include "tests/support/gui/Controls.h"

#include <algorithm>

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <wx/tglbtn.h>

#include "tests/support/WaitFor.h"

namespace tarvel::test {

namespace {

void Send(wxControl& control, wxEventType type, int value = 0) {
    if (!control.IsEnabled()) {
        throw std::runtime_error(fmt::format("\"{}\" is disabled.", control.GetLabelText().utf8_string()));
    }
    wxCommandEvent event(type, control.GetId());
    event.SetEventObject(&control);
    event.SetInt(value);
    control.HandleWindowEvent(event);
}

void SetModifiers(wxKeyboardState& state, int modifiers) {
    state.SetControlDown(modifiers & wxMOD_CONTROL);
    state.SetShiftDown(modifiers & wxMOD_SHIFT);
    state.SetAltDown(modifiers & wxMOD_ALT);
}

}  // namespace

wxControl& FindControl(wxWindow& root, const std::string& label) {
    const wxString wanted = wxString::FromUTF8(label);
    auto controls = FindAll<wxControl>(root);
    // What can be clicked comes before a text that reads the same.
    for (wxControl* control : controls) {
        if (control->GetLabelText() == wanted && !dynamic_cast<wxStaticText*>(control)) return *control;
    }
    for (wxControl* control : controls) {
        if (control->GetLabelText() == wanted) return *control;
    }
    for (wxControl* control : controls) {
        if (control->GetToolTipText() == wanted) return *control;
    }
    throw std::runtime_error(fmt::format("There is no \"{}\" among:\n{}", label, GetTexts(root)));
}

wxTopLevelWindow* FindTopLevelWindow(const std::string& title) {
    for (wxWindow* window : wxTopLevelWindows) {
        auto* top = dynamic_cast<wxTopLevelWindow*>(window);
        if (top && top->IsShown() && top->GetTitle().utf8_string() == title) return top;
    }
    return nullptr;
}

std::string GetTexts(wxWindow& root) {
    std::string texts = root.IsTopLevel() ? root.GetLabel().utf8_string() + "\n" : "";
    for (wxControl* control : FindAll<wxControl>(root)) {
        wxString label = control->GetLabelText();
        label.Replace("\n", " ");
        if (!label.empty()) texts += label.utf8_string() + "\n";
    }
    return texts;
}

void WaitForText(wxWindow& root, const std::string& text) {
    if (WaitFor([&] { return GetTexts(root).find(text) != std::string::npos; }, 90)) return;
    throw std::runtime_error(fmt::format("\"{}\" did not appear among:\n{}", text, GetTexts(root)));
}

void Click(wxControl& control) {
    if (auto* box = dynamic_cast<wxCheckBox*>(&control)) {
        box->SetValue(!box->GetValue());
        Send(control, wxEVT_CHECKBOX, box->GetValue());
    } else if (auto* radio = dynamic_cast<wxRadioButton*>(&control)) {
        radio->SetValue(true);
        Send(control, wxEVT_RADIOBUTTON, true);
    } else if (auto* toggle = dynamic_cast<wxToggleButton*>(&control)) {
        toggle->SetValue(!toggle->GetValue());
        Send(control, wxEVT_TOGGLEBUTTON, toggle->GetValue());
    } else {
        Send(control, wxEVT_BUTTON);
    }
}

void Click(wxWindow& root, const std::string& label) {
    wxControl& control = FindControl(root, label);
    if (!WaitFor([&] { return control.IsEnabled(); }, 3)) throw std::runtime_error(label + " stays disabled.");
    Click(control);
}

void Choose(wxChoice& choice, const std::string& label) {
    const int index = choice.FindString(wxString::FromUTF8(label), true);
    if (index == wxNOT_FOUND) throw std::runtime_error(fmt::format("There is no choice \"{}\".", label));
    choice.SetSelection(index);
    Send(choice, wxEVT_CHOICE, index);
}

void PressKey(wxWindow& window, int key, int modifiers) {
    wxWeakRef<wxWindow> alive = &window;
    for (wxEventType type : {wxEventType(wxEVT_CHAR_HOOK), wxEventType(wxEVT_KEY_DOWN)}) {
        wxKeyEvent event(type);
        event.SetId(window.GetId());
        event.SetEventObject(&window);
        event.m_keyCode = key;
        event.m_uniChar = key < WXK_START ? key : WXK_NONE;
        SetModifiers(event, modifiers);
        if ((window.HandleWindowEvent(event) && !event.IsNextEventAllowed()) || !alive) return;
    }
    auto* text = dynamic_cast<wxTextCtrl*>(&window);
    if (text && key == WXK_RETURN && text->HasFlag(wxTE_PROCESS_ENTER)) Send(*text, wxEVT_TEXT_ENTER);
}

void SendMouseEvent(wxWindow& window, wxEventType type, wxPoint position, int modifiers) {
    wxMouseEvent event(type);
    event.SetId(window.GetId());
    event.SetEventObject(&window);
    event.SetPosition(position);
    event.SetLeftDown(type == wxEVT_LEFT_DOWN || type == wxEVT_LEFT_DCLICK);
    SetModifiers(event, modifiers);
    window.HandleWindowEvent(event);
}

std::vector<std::string> GetMenuLabels(const wxMenu& menu) {
    std::vector<std::string> labels;
    for (const wxMenuItem* item : menu.GetMenuItems()) {
        labels.push_back(item->IsSeparator() ? "-" : item->GetItemLabelText().utf8_string());
    }
    return labels;
}

wxMenuItem* FindMenuItem(const wxMenu& menu, const std::vector<std::string>& path) {
    for (wxMenuItem* item : menu.GetMenuItems()) {
        if (item->GetItemLabelText().utf8_string() != path.at(0)) continue;
        if (path.size() == 1) return item;
        if (item->GetSubMenu()) return FindMenuItem(*item->GetSubMenu(), {path.begin() + 1, path.end()});
    }
    return nullptr;
}

void ChooseMenuItem(wxMenu& menu, const std::vector<std::string>& path) {
    wxMenuItem* item = FindMenuItem(menu, path);
    if (!item || !item->IsEnabled()) {
        throw std::runtime_error(fmt::format("There is no \"{}\" to choose in the menu: {}", fmt::join(path, " > "),
                                             fmt::join(GetMenuLabels(menu), ", ")));
    }
    if (item->IsCheckable()) item->Check(!item->IsChecked());
    item->GetMenu()->SendEvent(item->GetId(), item->IsCheckable() ? item->IsChecked() : -1);
}

}  // namespace tarvel::test
