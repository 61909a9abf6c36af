#include "client/gui/widgets/dialogs/PopupMessageDialogPanel.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/Frames.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ScopeExit.h"

namespace tarvel::client {

PopupMessageDialogPanel::PopupMessageDialogPanel(wxWindow* dialog, GUIContext& context, JobKeyPtr job_key)
    : ReviewPanel(dialog),
      context_(context),
      job_key_(std::move(job_key)),
      popup_(new PopupMessage(this, *this, context, job_key_)) {
    popup_->GetSizer()->SetMinSize(PopupMessage::GetWrapWidth(this, context), -1);
    SetSizer(Column({Grow(popup_)}));
    for (wxWindow* window : wxTopLevelWindows) {
        auto* frame = dynamic_cast<Frame*>(window);
        if (frame && frame->IsShown() && !frame->IsIconized() && !IsWXAncestor(this, frame, true)) {
            hidden_windows_.emplace_back(frame);
        }
    }
    for (const auto& window : hidden_windows_) window->Hide();
    tasks_.CallRepeating(0.25, 0.5, "update the modal popup", [this] { REPEATINGUpdate(); });
}

void PopupMessageDialogPanel::REPEATINGUpdate() {
    if (job_key_->IsDone() && !question_is_open_) return OKParent();
    popup_->UpdateMessage();
    MakeSureEverythingFits();
}

void PopupMessageDialogPanel::MakeSureEverythingFits() {
    Layout();
    const wxSize missing = GetContentSize() - GetSize();
    if (missing.x > 0 || missing.y > 0) PostSizeChangedEvent(this);
}

void PopupMessageDialogPanel::TryToClose() {
    if (job_key_->IsDone()) return;
    if (!job_key_->IsCancellable()) {
        throw VetoException(
            "Unfortunately, this job cannot be cancelled. If it really is taking too long, please kill "
            "the client through task manager.");
    }
    question_is_open_ = true;
    ScopeExit answered([this] { question_is_open_ = false; });
    if (!Confirm(this, "Cancel/stop job?")) throw VetoException();
    job_key_->Cancel();
}

void PopupMessageDialogPanel::CleanBeforeDestroy() {
    tasks_.CancelAll();
    if (TG::program_is_shutting_down) return;
    context_.publisher().pub(topic::message, job_key_);
    for (const auto& window : std::exchange(hidden_windows_, {})) {
        if (window) window->Show();
    }
}

}  // namespace tarvel::client
