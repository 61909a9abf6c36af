#include "client/media/migration/MigrationJob.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

void MigrationJob::Run() const {
    const auto job_key = std::make_shared<JobKey>(JobKeyOptions{.pausable = true, .cancellable = true});
    job_key->SetVariable(popup_title, title_);
    publisher_.pub(topic::message, job_key);

    std::exception_ptr first_error;
    const auto step = [&](const char* text, const auto& work) {
        job_key->SetVariable(popup_text_1, text);
        try {
            work();
        } catch (const CancelledException&) {
            return false;  // what was moved before stays
        } catch (...) {
            if (!first_error) first_error = std::current_exception();
        }
        return !first_error;
    };
    const auto move_all = [&] {
        while (still_work_to_do_()) {
            const double started = GetNowPrecise();
            const auto num_rows = static_cast<double>(do_some_work_());
            const double seconds = std::max(GetNowPrecise() - started, 1e-6);
            job_key->SetVariable(popup_text_1, fmt::format("{} rows/s", static_cast<int64_t>(num_rows / seconds)));
            if (job_key->WaitIfNeeded()) break;
        }
    };
    if (step("preparing source", [&] { source_->Prepare(); }) &&
        step("preparing destination", [&] { destination_->Prepare(); })) {
        step("beginning work", move_all);
    }
    step("done, cleaning up source", [&] { source_->CleanUp(); });
    step("done, cleaning up destination", [&] { destination_->CleanUp(); });

    job_key->SetVariable(popup_text_1, first_error ? "error!" : "done!");
    job_key->Finish();
    job_key->Delete(3);
    if (first_error) std::rethrow_exception(first_error);
}

}  // namespace tarvel::client
