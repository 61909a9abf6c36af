#pragma once

#include <functional>
#include <memory>
#include <utility>

namespace tarvel::client {

class NetworkJob;

// Shows a network job to the user for as long as this object lives: the constructor runs `enter`, and the destructor
// runs `exit`, which must not throw.
class [[nodiscard]] NetworkJobPresentationContext {
public:
    NetworkJobPresentationContext(const std::function<void()>& enter, std::function<void()> exit)
        : exit_(std::move(exit)) {
        enter();
    }
    ~NetworkJobPresentationContext() { exit_(); }
    NetworkJobPresentationContext(const NetworkJobPresentationContext&) = delete;
    NetworkJobPresentationContext& operator=(const NetworkJobPresentationContext&) = delete;

private:
    const std::function<void()> exit_;
};

using NetworkJobPresentationContextFactory =
    std::function<NetworkJobPresentationContext(const std::shared_ptr<NetworkJob>&)>;

}  // namespace tarvel::client
