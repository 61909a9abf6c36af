#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>

#include <wx/panel.h>

#include "client/core/jobs/JobKey.h"

namespace tarvel::client {

class GUIContext;

inline constexpr size_t TEXT_CUTOFF = 1024;  // code points
std::string CutPopupText(std::string_view text);

// Shows the variables of one job key, and lets the user pause, cancel and answer the job. GUI thread only.
class PopupMessage : public wxPanel {
public:
    // What a popup asks of the window that holds it.
    class Manager {
    public:
        virtual void Dismiss(PopupMessage* popup) = 0;
        virtual void MakeSureEverythingFits() = 0;

    protected:
        ~Manager() = default;
    };

    PopupMessage(wxWindow* parent, Manager& manager, GUIContext& context, JobKeyPtr job_key);

    const JobKeyPtr& GetJobKey() const { return job_key_; }
    bool IsDeleted() const { return job_key_->IsDeleted(); }

    void UpdateMessage();
    void TryToDismiss();  // refuses while the job is pausable or cancellable

    // Tab stops at the buttons only. The toolkit asks before there are any.
    bool AcceptsFocusFromKeyboard() const override { return true; }

    static int GetWrapWidth(const wxWindow* window, GUIContext& context);

private:
    // From top to bottom. Most popups are one text, so an element is made only when it is first shown.
    enum Element {
        TITLE,
        TEXT_1,
        GAUGE_1,
        TEXT_2,
        GAUGE_2,
        QUESTION,
        ANSWER_BUTTONS,
        NETWORK_JOB,
        CLIPBOARD_BUTTON,
        FILES_BUTTON,
        SHOW_TRACEBACK_BUTTON,
        TRACEBACK,
        COPY_TRACEBACK_BUTTON,
        JOB_BUTTONS,
        NUM_ELEMENTS
    };

    // Shows or hides an element. Returns it while it is shown, else null.
    wxWindow* ShowElement(Element element, bool show, const std::function<wxWindow*()>& make);
    void UpdateText(Element element, const std::optional<std::string>& text);
    void UpdateGauge(Element element, const JobVariable<PopupGauge>& variable, bool paused);
    void UpdateButton(Element element, const std::optional<std::string>& label, std::function<void()> on_click);
    void UpdateQuestion(bool paused);
    void UpdateNetworkJob();
    void UpdateTraceback();
    void UpdateJobButtons(bool paused);
    void DismissOnRightClick(wxWindow* window);
    void UpdateAfterClick();

    Manager& manager_;
    GUIContext& context_;
    const JobKeyPtr job_key_;
    const int wrap_width_;
    std::array<wxWindow*, NUM_ELEMENTS> elements_{};
    class BetterBitmapButton* pause_button_ = nullptr;
    class BetterBitmapButton* cancel_button_ = nullptr;
    bool traceback_shown_ = false;
};

}  // namespace tarvel::client
