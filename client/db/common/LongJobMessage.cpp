#include "client/db/common/LongJobMessage.h"

#include <exception>

#include "client/core/Topics.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/HumanTexts.h"

namespace tarvel::client {

namespace {

constexpr int64_t SECONDS_UNTIL_SHOWN = 5;
constexpr double SECONDS_SHOWN_AFTER_END = 5;

}  // namespace

LongJobMessage::LongJobMessage(Publisher& publisher, const JobKeyPtr& job_key_of_caller, const std::string& title,
                               std::optional<int64_t> stop_time)
    : publisher_(publisher),
      stop_time_(stop_time),
      job_key_(job_key_of_caller ? job_key_of_caller : std::make_shared<JobKey>(JobKeyOptions{.cancellable = true})),
      ends_with_client_(!job_key_of_caller && !TG::program_is_shutting_down),
      is_hidden_(!job_key_of_caller) {
    job_key_->SetVariable(popup_title, title);
}

LongJobMessage::~LongJobMessage() {
    job_key_->SetVariable(popup_text_1, std::uncaught_exceptions() > 0 ? "failed!" : "done!");
    job_key_->DeleteVariable(popup_gauge_1);
    job_key_->Finish();
    job_key_->Delete(SECONDS_SHOWN_AFTER_END);
}

bool LongJobMessage::ShouldStop() {
    if (is_hidden_ && job_key_->TimeRunning() > SECONDS_UNTIL_SHOWN) {
        publisher_.pub(topic::modal_message, job_key_);
        is_hidden_ = false;
    }
    if (ends_with_client_ && TG::program_is_shutting_down) return true;
    return job_key_->IsCancelled() || job_key_->IsPaused() || TimeHasPassed(stop_time_);
}

void LongJobMessage::Show(const std::string& text) {
    job_key_->SetVariable(popup_text_1, text);
    publisher_.pub(topic::splash_set_status_subtext, text);
}

void LongJobMessage::Show(const std::string& text, int64_t done, int64_t total, const std::string& text_after) {
    job_key_->SetVariable(popup_gauge_1, PopupGauge{done, total});
    Show(text + ConvertValueRangeToPrettyString(done, total) + text_after);
}

}  // namespace tarvel::client
