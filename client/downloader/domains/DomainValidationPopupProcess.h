#pragma once

#include <atomic>
#include <vector>

#include "client/downloader/domains/CustomHeaders.h"

namespace tarvel {
class Publisher;
}

namespace tarvel::client {

class NetworkDomainManager;

// Asks the user, one popup after another, whether the client may send some custom headers, and records the answers in
// the domain manager. A worker runs Start; any thread may ask IsDone.
class DomainValidationPopupProcess {
public:
    struct Question {
        NetworkContext context;
        std::string name;
        std::string value;
        std::string reason;
    };

    DomainValidationPopupProcess(NetworkDomainManager& domain_manager, Publisher& publisher,
                                 std::vector<Question> questions)
        : domain_manager_(domain_manager), publisher_(publisher), questions_(std::move(questions)) {}

    // Ends early when the user dismisses a popup or the client closes; the other headers then stay unknown.
    void Start();
    bool IsDone() const { return done_; }
    bool WasDismissed() const { return dismissed_; }

private:
    std::optional<bool> Ask(const Question& question);

    NetworkDomainManager& domain_manager_;
    Publisher& publisher_;
    const std::vector<Question> questions_;
    std::atomic<bool> done_{false};
    std::atomic<bool> dismissed_{false};
};

}  // namespace tarvel::client
