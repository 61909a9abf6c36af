#include "client/downloader/domains/DomainValidationPopupProcess.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "client/downloader/domains/NetworkDomainManager.h"
#include "foundation/base/Globals.h"
#include "foundation/base/ScopeExit.h"
#include "foundation/runtime/threads/Publisher.h"
#include "foundation/runtime/threads/ThreadShutdown.h"

namespace tarvel::client {

void DomainValidationPopupProcess::Start() {
    ScopeExit finish([this] { done_ = true; });
    for (const Question& question : questions_) {
        std::optional<bool> answer = Ask(question);
        if (!answer) {
            dismissed_ = true;
            return;
        }
        domain_manager_.SetHeaderValidation(question.context, question.name, *answer ? VALID_APPROVED : VALID_DENIED);
    }
}

std::optional<bool> DomainValidationPopupProcess::Ask(const Question& question) {
    auto job_key = std::make_shared<JobKey>();
    job_key->SetVariable(popup_yes_no_question,
                         fmt::format("For the network context {}, can the client set this header?\n\n{}: {}\n\n{}",
                                     question.context.ToString(), question.name, question.value, question.reason));
    publisher_.pub(topic::message, job_key);
    ScopeExit remove_popup([&] { job_key->Delete(); });

    Event never;  // the popup may finish the job key before it is dismissed, so that cannot pace this loop
    while (true) {
        bool dismissed = job_key->IsDeleted();  // first: the popup answers, and then deletes itself
        if (auto answer = job_key->GetIfHasVariable(popup_yes_no_answer)) return answer;
        if (dismissed || TG::view_shutdown || IsThreadShuttingDown()) return std::nullopt;
        never.Wait(0.25);
    }
}

}  // namespace tarvel::client
