#include "client/gui/manage/services/BackgroundCommitPanel.h"

#include <fmt/format.h>

#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/DesktopDialogs.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

void BackgroundCommitPanel::CommitChanges() {
    if (state_ == State::COMMITTED) return;
    if (state_ == State::EDITING) {
        auto commit = PrepareCommit();
        state_ = State::COMMITTING;
        tasks_.Run("commit changes", std::move(commit),
                   [this] {
                       state_ = State::COMMITTED;
                       OKParent();
                   },
                   {.disable = {this},
                    .finally = [this] { state_ = State::EDITING; },
                    .on_error = [this](std::exception_ptr error) { ShowCommitError(error); }});
    }
    throw VetoException("");  // keeps the dialog open without a message
}

void BackgroundCommitPanel::ShowCommitError(std::exception_ptr error) {
    ShowException(error);
    ShowMessageBox(this, fmt::format("There was an error: {}", DescribeError(error).text));
}

bool ConfirmServiceDeletion(wxWindow* parent, const std::vector<std::string>& lines) {
    return Confirm(parent,
                   fmt::format("Delete the selected services?\n\n{}\n\nThis cannot be undone.", JoinTexts(lines, "\n")),
                   {.focus_no = true});
}

void CheckServicesMayBeDeleted(wxWindow* parent, const std::vector<std::string>& names) {
    if (!names.empty() &&
        !Confirm(parent,
                 fmt::format("You are about to delete the following services:\n\n{}\n\nAre you absolutely sure this is "
                             "correct?",
                             JoinTexts(names, "\n")),
                 {.focus_no = true})) {
        throw VetoException(
            "Commit cancelled by user! If you do not believe you meant to delete any services (i.e the code "
            "accidentally intended to delete them all by itself), please report this immediately.");
    }
}

}  // namespace tarvel::client
