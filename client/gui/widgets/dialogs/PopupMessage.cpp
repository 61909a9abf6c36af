#include "client/gui/widgets/dialogs/PopupMessage.h"

#include <algorithm>

#include <fmt/format.h>

#include "client/core/options/ClientOptions.h"
#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/inputs/NetworkJobControl.h"
#include "client/gui/widgets/windows/GUIContext.h"
#include "client/media/lists/PageTopics.h"
#include "foundation/base/text/HumanTexts.h"
#include "foundation/base/text/Text.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

namespace {

std::optional<std::string> Cut(const std::optional<std::string>& text) {
    return text ? std::optional(CutPopupText(*text)) : std::nullopt;
}

}  // namespace

std::string CutPopupText(std::string_view text) {
    const std::string_view start = CutToCodePoints(text, TEXT_CUTOFF);
    if (start.size() == text.size()) return std::string(text);
    return fmt::format(
        "The text is too long to display here. Here is the start of it (the rest is printed to the log):\n\n{}", start);
}

int PopupMessage::GetWrapWidth(const wxWindow* window, GUIContext& context) {
    return ConvertTextToPixelWidth(window, context.options().GetInteger("popup_message_character_width"));
}

PopupMessage::PopupMessage(wxWindow* parent, Manager& manager, GUIContext& context, JobKeyPtr job_key)
    : wxPanel(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize, wxBORDER_THEME | wxTAB_TRAVERSAL),
      manager_(manager),
      context_(context),
      job_key_(std::move(job_key)),
      wrap_width_(GetWrapWidth(this, context)) {
    m_container.DisableSelfFocus();
    SetSizer(Column({Gap(4), Gap(4)}));  // the elements go between the gaps
    if (context_.options().GetBoolean("popup_message_force_min_width")) GetSizer()->SetMinSize(wrap_width_, -1);
    DismissOnRightClick(this);
    UpdateMessage();
}

void PopupMessage::TryToDismiss() {
    if (!job_key_->IsPausable() && !job_key_->IsCancellable()) manager_.Dismiss(this);
}

void PopupMessage::DismissOnRightClick(wxWindow* window) {
    window->Bind(wxEVT_RIGHT_DOWN, [this](wxMouseEvent&) { TryToDismiss(); });
    for (wxWindow* child : window->GetChildren()) DismissOnRightClick(child);
}

void PopupMessage::UpdateMessage() {
    const bool paused = job_key_->IsPaused();
    UpdateText(TITLE, job_key_->GetIfHasVariable(popup_title));
    UpdateText(TEXT_1, paused ? "paused" : job_key_->GetIfHasVariable(popup_text_1));
    UpdateGauge(GAUGE_1, popup_gauge_1, paused);
    UpdateText(TEXT_2, paused ? std::nullopt : Cut(job_key_->GetIfHasVariable(popup_text_2)));
    UpdateGauge(GAUGE_2, popup_gauge_2, paused);
    UpdateQuestion(paused);
    UpdateNetworkJob();

    const auto clipboard = job_key_->GetIfHasVariable(popup_clipboard);
    UpdateButton(CLIPBOARD_BUTTON, clipboard ? std::optional(clipboard->label) : std::nullopt, [this] {
        if (auto current = job_key_->GetIfHasVariable(popup_clipboard)) {
            context_.publisher().pub(topic::clipboard, current->text);
        }
    });
    std::optional<std::string> files_label;
    if (const auto files = job_key_->GetIfHasVariable(popup_files)) {
        files_label = fmt::format("{} - show {}", files->name, ToHumanCount(files->hashes.size(), "file"));
    }
    UpdateButton(FILES_BUTTON, files_label, [this] {
        if (auto files = job_key_->GetIfHasVariable(popup_files)) {
            context_.publisher().pub(topic::new_page_query, {.file_service_key = LOCAL_FILE_SERVICE_KEY,
                                                             .initial_hashes = files->hashes,
                                                             .page_name = files->name});
        }
    });
    UpdateTraceback();
    UpdateJobButtons(paused);
    InvalidateBestSize();
}

void PopupMessage::UpdateAfterClick() {
    UpdateMessage();
    manager_.MakeSureEverythingFits();
}

wxWindow* PopupMessage::ShowElement(Element element, bool show, const std::function<wxWindow*()>& make) {
    wxWindow*& window = elements_[element];
    if (show && !window) {
        window = make();
        const size_t num_above = element - std::count(elements_.begin(), elements_.begin() + element, nullptr);
        GetSizer()->Insert(1 + num_above, Column({window}), wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, 4));
        DismissOnRightClick(window);
    }
    if (window) window->Show(show);
    return show ? window : nullptr;
}

void PopupMessage::UpdateText(Element element, const std::optional<std::string>& text) {
    auto make = [&] {
        auto* label = new BetterStaticText(this, "", element == TITLE ? wxALIGN_CENTER_HORIZONTAL : 0);
        label->SetWrapWidth(wrap_width_);
        if (element == TITLE) label->SetBold();
        return label;
    };
    if (wxWindow* label = ShowElement(element, text.has_value(), make))
        static_cast<BetterStaticText*>(label)->SetText(*text);
}

void PopupMessage::UpdateGauge(Element element, const JobVariable<PopupGauge>& variable, bool paused) {
    const auto progress = job_key_->GetIfHasVariable(variable);
    auto make = [&] {
        auto* gauge = new Gauge(this);
        gauge->SetMinSize({wrap_width_, -1});
        return gauge;
    };
    if (wxWindow* gauge = ShowElement(element, progress && !paused, make)) {
        static_cast<Gauge*>(gauge)->SetProgress(progress->value, progress->range);
    }
}

void PopupMessage::UpdateButton(Element element, const std::optional<std::string>& label,
                                std::function<void()> on_click) {
    if (wxWindow* button =
            ShowElement(element, label.has_value(), [&] { return new BetterButton(this, *label, on_click); })) {
        // A page name may be of any length; the count at the end must stay readable.
        wxClientDC dc(button);
        static_cast<BetterButton*>(button)->SetText(
            FromWx(wxControl::Ellipsize(ToWx(*label), dc, wxELLIPSIZE_MIDDLE, wrap_width_, wxELLIPSIZE_FLAGS_NONE)));
    }
}

void PopupMessage::UpdateQuestion(bool paused) {
    const auto question = paused ? std::nullopt : Cut(job_key_->GetIfHasVariable(popup_yes_no_question));
    UpdateText(QUESTION, question);
    ShowElement(ANSWER_BUTTONS, question && !job_key_->HasVariable(popup_yes_no_answer), [this] {
        auto* row = new wxPanel(this);
        auto make_button = [&](std::string_view label, bool answer) {
            return new BetterButton(row, label, [this, answer] {
                job_key_->SetVariable(popup_yes_no_answer, answer);
                job_key_->Delete();
                UpdateAfterClick();
            });
        };
        row->SetSizer(Column({ButtonRow({make_button("yes", true), make_button("no", false)})}));
        return row;
    });
}

void PopupMessage::UpdateNetworkJob() {
    const auto job = job_key_->GetIfHasVariable(popup_network_job);
    ShowElement(NETWORK_JOB, job.has_value(), [this] {
        auto* control = new NetworkJobControl(this, context_);
        control->SetMinSize({wrap_width_, -1});
        return control;
    });
    if (auto* control = static_cast<NetworkJobControl*>(elements_[NETWORK_JOB]))
        control->SetNetworkJob(job.value_or(nullptr));
}

void PopupMessage::UpdateTraceback() {
    auto traceback = job_key_->GetIfHasVariable(popup_traceback);
    if (traceback && traceback->empty()) traceback.reset();
    auto label = [&](const char* text) { return traceback ? std::optional<std::string>(text) : std::nullopt; };
    UpdateButton(SHOW_TRACEBACK_BUTTON, label(traceback_shown_ ? "hide traceback" : "show traceback"), [this] {
        traceback_shown_ = !traceback_shown_;
        UpdateAfterClick();
    });
    UpdateText(TRACEBACK, traceback_shown_ ? Cut(traceback) : std::nullopt);
    UpdateButton(COPY_TRACEBACK_BUTTON, label("copy traceback information"),
                 [this] { context_.publisher().pub(topic::clipboard, job_key_->ToString()); });
}

void PopupMessage::UpdateJobButtons(bool paused) {
    const bool pausable = job_key_->IsPausable(), cancellable = job_key_->IsCancellable();
    auto make = [this] {
        auto* row = new wxPanel(this);
        auto pause_play = [this] {
            job_key_->PausePlay();
            UpdateAfterClick();
        };
        auto cancel = [this] {
            job_key_->Cancel();
            pause_button_->Disable();
            cancel_button_->Disable();
        };
        pause_button_ = new BetterBitmapButton(row, GlobalBMPs::pause, pause_play, "pause/play");
        cancel_button_ = new BetterBitmapButton(row, GlobalBMPs::stop, cancel, "stop");
        row->SetSizer(Column({ButtonRow({pause_button_, cancel_button_})}));
        return row;
    };
    if (!ShowElement(JOB_BUTTONS, pausable || cancellable, make)) return;
    pause_button_->Show(pausable);
    cancel_button_->Show(cancellable);
    SetBitmapButtonBitmap(pause_button_, paused ? GlobalBMPs::play : GlobalBMPs::pause);
}

}  // namespace tarvel::client
