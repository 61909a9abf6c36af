#include "client/gui/manage/services/BackgroundCommitPanel.h"

#include <fmt/format.h>

#include "client/gui/widgets/base/DesktopDialogs.h"
#include "foundation/base/Exceptions.h"
#include "foundation/base/text/Print.h"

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

}  // namespace tarvel::client
