#pragma once

#include <string_view>
#include <utility>

#include <wx/frame.h>

#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/windows/Dialogs.h"

// Windows that are not modal and delete themselves when they are closed:
//
//     ShowInFrame<ReviewServicesPanel>(this, {"review services", "review_services"}, context_);
//
// GUI thread only.

namespace tarvel::client {

class Frame : public wxFrame {
public:
    Frame(wxWindow* parent, std::string_view title, bool float_on_parent = true);

    virtual void CleanBeforeDestroy();  // called once, when the frame closes

protected:
    // May ask the user. Not called when the closing is forced.
    virtual bool ReadyToClose() { return true; }

private:
    void EventAboutToClose(wxCloseEvent& event);
    bool CanClose();

    bool asking_ = false;
    bool cleaned_ = false;
};

// Saves its geometry whenever that changes while it is shown. The subclass calls SetInitialTLWSizeAndPosition.
class FrameThatResizes : public Frame {
public:
    FrameThatResizes(wxWindow* parent, std::string_view title, FrameName frame_key, bool float_on_parent = true);

protected:
    const FrameName frame_key_;

private:
    void EventSizeAndPositionChanged(wxEvent& event);
};

// One panel above a "close" button. Escape and EVT_OK close it too.
class FrameThatTakesScrollablePanel : public FrameThatResizes {
public:
    FrameThatTakesScrollablePanel(wxWindow* parent, std::string_view title, FrameName frame_key = "regular_dialog",
                                  bool float_on_parent = true);

    void SetPanel(ResizingScrolledPanel* panel);  // a child of this frame; shows the frame
    ResizingScrolledPanel* GetPanel() const { return panel_; }
    void CleanBeforeDestroy() override;

protected:
    bool ReadyToClose() override;

private:
    void EventCharHook(wxKeyEvent& event);

    ResizingScrolledPanel* panel_ = nullptr;
};

// The frame belongs to the top-level window of `parent`.
FrameThatTakesScrollablePanel* NewPanelFrame(wxWindow* parent, const WindowTitle& title);

template <class Panel, class... Arguments>
Panel* ShowInFrame(wxWindow* parent, const WindowTitle& title, Arguments&&... arguments) {
    auto* frame = NewPanelFrame(parent, title);
    try {
        auto* panel = new Panel(frame, std::forward<Arguments>(arguments)...);
        frame->SetPanel(panel);
        return panel;
    } catch (...) {
        frame->Destroy();
        throw;
    }
}

// For buttons that may stand in a modal dialog, from where a frame would get no input: a modal dialog there, else a
// frame.
template <class Panel, class... Arguments>
void ShowInFrameOrDialog(wxWindow* parent, const WindowTitle& title, Arguments&&... arguments) {
    if (IsInModalDialog(parent)) {
        ReviewInDialog<Panel>(parent, title, std::forward<Arguments>(arguments)...);
    } else {
        ShowInFrame<Panel>(parent, title, std::forward<Arguments>(arguments)...);
    }
}

}  // namespace tarvel::client
