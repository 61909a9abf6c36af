#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include <wx/button.h>
#include <wx/dialog.h>

#include "client/gui/widgets/windows/Geometry.h"
#include "client/gui/widgets/windows/Panels.h"

// Modal dialogs. Most callers need one line; the arguments after the title go to the panel, after its parent:
//
//     if (auto rule = EditInDialog<EditRulePanel>(this, "edit rule", context_, old_rule)) …
//     ManageInDialog<ManageTagsPanel>(this, {"manage tags", "manage_tags_dialog"}, context_, media);
//
// Whatever the caller held may be gone after a dialog. When its parent is destroyed, a dialog answers cancel.
// GUI thread only.

namespace tarvel::client {

// The base of all our dialogs; it lives on the caller's stack. Buttons with a standard id, Escape, the close box and
// EVT_OK all end it through TryEndModal, so that no ending passes a veto or CleanBeforeDestroy.
class NewDialog : public wxDialog {
public:
    NewDialog(wxWindow* parent, std::string_view title, std::optional<long> style_override = std::nullopt,
              bool opens_by_itself = false);

    int ShowModal() override;
    void TryEndModal(int value);  // does nothing outside the modal loop
    void DoOK() { TryEndModal(wxID_OK); }
    virtual void CleanBeforeDestroy();

protected:
    virtual bool CanCancel() { return true; }
    virtual bool CanOK() { return true; }
    virtual bool ReadyToClose(int /*value*/) { return true; }
    virtual void SaveOKPosition() {}
    virtual int GetCloseBoxValue() const { return wxID_CANCEL; }

private:
    void EventCharHook(wxKeyEvent& event);
    void EventClose(wxCloseEvent& event);
    void EventDialogButton(wxCommandEvent& event);
    void EventParentDestroyed(wxWindowDestroyEvent& event);
    void CleanOnce();

    bool trying_to_end_ = false;
    bool cleaned_ = false;
};

// Saves its geometry on OK.
class DialogThatResizes : public NewDialog {
public:
    DialogThatResizes(wxWindow* parent, std::string_view title, FrameName frame_key,
                      std::optional<long> style_override = std::nullopt, bool opens_by_itself = false);

protected:
    void SaveOKPosition() override;

    const FrameName frame_key_;
};

// One panel above a row of buttons.
class DialogThatTakesScrollablePanel : public DialogThatResizes {
public:
    DialogThatTakesScrollablePanel(wxWindow* parent, std::string_view title, FrameName frame_key = "regular_dialog",
                                   std::optional<long> style_override = std::nullopt, bool hide_buttons = false,
                                   bool opens_by_itself = false);

    void SetPanel(ResizingScrolledPanel* panel);  // a child of this dialog; call once, before ShowModal
    ResizingScrolledPanel* GetPanel() const { return panel_; }
    void CleanBeforeDestroy() override;

protected:
    bool CanCancel() override;
    bool CanOK() override;
    virtual wxSizer* MakeButtonBox() = 0;  // null: no buttons

    const bool hide_buttons_;

private:
    ResizingScrolledPanel* panel_ = nullptr;
};

// Has only a "close" button. Every ending asks the panel's TryToClose.
class DialogNullipotent : public DialogThatTakesScrollablePanel {
public:
    using DialogThatTakesScrollablePanel::DialogThatTakesScrollablePanel;

protected:
    wxSizer* MakeButtonBox() override;
    bool ReadyToClose(int value) override;
    int GetCloseBoxValue() const override { return hide_buttons_ ? wxID_OK : wxID_CANCEL; }
};

// Asks before it drops changes.
class DialogApplyCancel : public DialogThatTakesScrollablePanel {
public:
    using DialogThatTakesScrollablePanel::DialogThatTakesScrollablePanel;

protected:
    wxSizer* MakeButtonBox() override;
    bool CanCancel() override;
};

// Holds an EditPanel or another ChoicePanel.
class DialogEdit : public DialogApplyCancel {
public:
    DialogEdit(wxWindow* parent, std::string_view title, FrameName frame_key = "regular_dialog",
               bool hide_buttons = false);

    // Sets the panel, runs the dialog, and returns what the successful GetValue call gave; nullopt on cancel.
    template <class T>
    std::optional<T> Edit(ChoicePanel<T>* panel) {
        SetPanel(panel);
        panel->KeepFirstDescription();
        if (ShowModal() != wxID_OK) return std::nullopt;
        return panel->TakeKeptValue();
    }

protected:
    bool ReadyToClose(int value) override;
};

// Holds a ManagePanel.
class DialogManage : public DialogApplyCancel {
public:
    using DialogApplyCancel::DialogApplyCancel;

protected:
    bool ReadyToClose(int value) override;
    bool CanOK() override { return true; }  // ReadyToClose has asked the panel
};

// Has no buttons: its panel ends it with EndParent.
class DialogCustomButtonQuestion : public DialogThatTakesScrollablePanel {
public:
    DialogCustomButtonQuestion(wxWindow* parent, std::string_view title, FrameName frame_key = "regular_center_dialog",
                               std::optional<long> style_override = std::nullopt);

protected:
    wxSizer* MakeButtonBox() override { return nullptr; }
};

// A dialog without a panel, which remembers no geometry. The subclass makes its controls (buttons with the ids wxID_OK,
// wxID_CANCEL, … end it), then calls SetContent.
class Dialog : public NewDialog {
public:
    Dialog(wxWindow* parent, std::string_view title, FramePosition position = FramePosition::TOP_LEFT,
           std::optional<long> style_override = std::nullopt);

    // Sets the sizer, and sizes and places the dialog: at least as large as given, at most as large as the display.
    void SetContent(wxSizer* sizer, wxSize min_size = wxDefaultSize);

private:
    const FramePosition position_;
};

// A button of the standard size that ends its dialog with the id: green for OK and yes, red for cancel and no.
wxButton* NewDialogButton(wxWindow* parent, int id, std::string_view label);

// A title, or {title, frame key}.
struct WindowTitle {
    WindowTitle(const char* title) : text(title) {}
    WindowTitle(std::string title, FrameName key = "regular_dialog") : text(std::move(title)), frame_key(key) {}

    std::string text;
    FrameName frame_key = "regular_dialog";
};

// Returns the edited value, or nullopt on cancel.
template <class Panel, class... Arguments>
auto EditInDialog(wxWindow* parent, const WindowTitle& title, Arguments&&... arguments) {
    DialogEdit dialog(parent, title.text, title.frame_key);
    return dialog.Edit(new Panel(&dialog, std::forward<Arguments>(arguments)...));
}

// Returns whether the changes were committed.
template <class Panel, class... Arguments>
bool ManageInDialog(wxWindow* parent, const WindowTitle& title, Arguments&&... arguments) {
    DialogManage dialog(parent, title.text, title.frame_key);
    ManagePanel* panel = new Panel(&dialog, std::forward<Arguments>(arguments)...);
    dialog.SetPanel(panel);
    return dialog.ShowModal() == wxID_OK;
}

template <class Panel, class... Arguments>
void ReviewInDialog(wxWindow* parent, const WindowTitle& title, Arguments&&... arguments) {
    DialogNullipotent dialog(parent, title.text, title.frame_key);
    dialog.SetPanel(new Panel(&dialog, std::forward<Arguments>(arguments)...));
    dialog.ShowModal();
}

}  // namespace tarvel::client
