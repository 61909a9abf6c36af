#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include <wx/timer.h>
#include <wx/toplevel.h>
#include <wx/weakref.h>

namespace tarvel::client {

// A timer of the main window that calls the registered windows regularly. Windows in a minimised top-level window are
// skipped, and while there are no others the timer rests. GUI thread only.
class UpdateWindows : private wxEvtHandler {
public:
    enum class OnError { SHOW, IGNORE };  // either way the window is unregistered

    // The name appears in the summaries of the ui timer profile mode.
    UpdateWindows(std::string name, int period_ms, OnError on_error);

    void Register(wxWindow* window, std::function<void()> update);
    void Unregister(wxWindow* window) { entries_.erase(window); }
    void Stop();  // for good

private:
    struct Entry {
        wxWeakRef<wxWindow> window;
        std::function<void()> update;
        bool running = false;  // its callback may open a dialog, in whose event loop the timer goes on
    };

    void Start();
    void StartWhenRestored(wxTopLevelWindow& window);
    void EventIconize(wxIconizeEvent& event);
    void Tick();

    const std::string name_;
    const int period_ms_;
    const OnError on_error_;
    std::map<wxWindow*, std::shared_ptr<Entry>> entries_;
    wxTimer timer_{this};
    bool stopped_ = false;
};

// Runs the callback of a timer; in the ui timer profile mode, under the profiler.
void RunTimerCallback(const std::string& timer_name, const wxWindow& window, const std::function<void()>& callback);

}  // namespace tarvel::client
