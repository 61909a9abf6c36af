#include "client/media/migration/MigrationJob.h"

#include <fmt/format.h>

#include "client/core/jobs/JobKey.h"
#include "foundation/base/Clock.h"
#include "foundation/base/Exceptions.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

JobKeyPtr MigrationJob::Show(std::string text) const {
    auto popup = std::make_shared<JobKey>(JobKeyOptions{.pausable = true, .cancellable = true});
    popup->SetVariable(popup_title, title_);
    popup->SetVariable(popup_text_1, std::move(text));
    publisher_.pub(topic::message, popup);
    return popup;
}

bool MigrationJob::Run(JobKey& popup) const {
    std::exception_ptr first_error;
    const auto step = [&](const char* text, const auto& work) {
        popup.SetVariable(popup_text_1, text);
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
            popup.SetVariable(popup_text_1, fmt::format("{} rows/s", static_cast<int64_t>(num_rows / seconds)));
            if (popup.WaitIfNeeded()) break;
        }
    };
    const bool has_moved_all = !popup.WaitIfNeeded() && step("preparing source", [&] { source_->Prepare(); }) &&
                               step("preparing destination", [&] { destination_->Prepare(); }) &&
                               step("beginning work", move_all) && !still_work_to_do_();
    step("done, cleaning up source", [&] { source_->CleanUp(); });
    step("done, cleaning up destination", [&] { destination_->CleanUp(); });

    popup.SetVariable(popup_text_1, first_error ? "error!" : "done!");
    popup.Finish();
    popup.Delete(3);
    if (first_error) std::rethrow_exception(first_error);
    return has_moved_all;
}

}  // namespace tarvel::client
