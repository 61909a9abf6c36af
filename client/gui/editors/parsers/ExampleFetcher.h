#pragma once

#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

class NetworkJob;
class NetworkJobControl;

struct FetchedExample {
    enum class Outcome { FETCHED, CANCELLED, FAILED };

    Outcome outcome;
    std::string text;  // the page, "fetch cancelled", or "fetch failed:" and the reason
};

// Downloads example pages for an editor, which has it as a member. It ignores the bandwidth rules. A download ends when
// the next one begins or the window is destroyed. GUI thread only.
class ExampleFetcher {
public:
    ExampleFetcher(wxWindow* window, GUIContext& context) : context_(context), tasks_(window) {}
    ~ExampleFetcher();

    // A failure is also shown as a popup. `job_control` may be null.
    void Fetch(const std::string& url, const std::optional<std::string>& referral_url, NetworkJobControl* job_control,
               const std::function<void(FetchedExample)>& then);

private:
    GUIContext& context_;
    std::shared_ptr<NetworkJob> job_;
    WindowTasks tasks_;
};

}  // namespace tarvel::client
