#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/core/jobs/JobKey.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel::client {

// Shows how a long job of the database gets on, and tells it when to end. Used on the database's thread.
//
// The job works under the key of a caller who watches it, or under one of its own, which the user sees once it has run
// for some seconds. When this object goes, the job is shown as done, or as failed during an exception.
class LongJobMessage {
public:
    LongJobMessage(Publisher& publisher, const JobKeyPtr& job_key_of_caller, const std::string& title,
                   std::optional<int64_t> stop_time);
    ~LongJobMessage();
    LongJobMessage(const LongJobMessage&) = delete;
    LongJobMessage& operator=(const LongJobMessage&) = delete;

    // Between two steps. A paused job ends as well, and goes on when it is called the next time: to wait here would
    // stop every other user of the database, even the window with the button.
    bool ShouldStop();

    void Show(const std::string& text);
    // Shows the progress as "2/3" between the two texts.
    void Show(const std::string& text, int64_t done, int64_t total, const std::string& text_after = {});

private:
    Publisher& publisher_;
    const std::optional<int64_t> stop_time_;
    const JobKeyPtr job_key_;
    const bool ends_with_client_;  // nobody asked for it, and it is not the work that the client does at its end
    bool is_hidden_;
};

}  // namespace tarvel::client
