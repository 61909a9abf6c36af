#include "client/gui/shell/UpdateWindows.h"

#include <boost/core/demangle.hpp>
#include <fmt/format.h>
#include <wx/app.h>
#include <wx/toplevel.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

void RunTimerCallback(const std::string& timer_name, const wxWindow& window, const std::function<void()>& callback) {
    if (!TG::ui_timer_profile_mode) return callback();
    Profile(fmt::format("Profiling {} timer: {}", timer_name, boost::core::demangle(typeid(window).name())), callback,
            3);
}

UpdateWindows::UpdateWindows(std::string name, int period_ms, OnError on_error)
    : name_(std::move(name)), period_ms_(period_ms), on_error_(on_error) {
    Bind(wxEVT_TIMER, [this](wxTimerEvent&) { Tick(); });
}

void UpdateWindows::Register(wxWindow* window, std::function<void()> update) {
    if (stopped_) return;
    entries_[window] = std::make_shared<Entry>(window, std::move(update));
    Start();
}

void UpdateWindows::Start() {
    if (!stopped_ && !timer_.IsRunning()) timer_.Start(period_ms_);
}

void UpdateWindows::StartWhenRestored(wxTopLevelWindow& window) {
    window.Unbind(wxEVT_ICONIZE, &UpdateWindows::EventIconize, this);  // from the time before
    window.Bind(wxEVT_ICONIZE, &UpdateWindows::EventIconize, this);
}

void UpdateWindows::EventIconize(wxIconizeEvent& event) {
    event.Skip();
    if (!event.IsIconized()) Start();
}

void UpdateWindows::Stop() {
    stopped_ = true;
    entries_.clear();
    timer_.Stop();
}

void UpdateWindows::Tick() {
    bool is_needed = false;
    // A callback may register and unregister windows, so this walks a copy.
    for (const auto& [key, entry] : std::map(entries_)) {
        auto is_registered = [&] { return entries_.contains(key) && entries_[key] == entry; };
        if (!is_registered()) continue;
        is_needed |= entry->running;
        if (entry->running) continue;
        auto* top = entry->window ? dynamic_cast<wxTopLevelWindow*>(wxGetTopLevelParent(entry->window)) : nullptr;
        if (!top || wxTheApp->IsScheduledForDestruction(top)) {
            entries_.erase(key);
            continue;
        }
        if (top->IsIconized()) {
            StartWhenRestored(*top);
            continue;
        }
        is_needed = true;
        entry->running = true;
        try {
            RunTimerCallback(name_, *entry->window, entry->update);
        } catch (...) {
            if (is_registered()) entries_.erase(key);
            if (on_error_ == OnError::SHOW) ShowException();
        }
        entry->running = false;
    }
    if (!is_needed || entries_.empty()) timer_.Stop();
}

}  // namespace tarvel::client
