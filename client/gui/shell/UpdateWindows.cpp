#include "client/gui/shell/UpdateWindows.h"

#include <boost/core/demangle.hpp>
#include <fmt/format.h>
#include <wx/app.h>
#include <wx/toplevel.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/base/text/Print.h"

namespace tarvel::client {

namespace {

constexpr int PERIOD_WHILE_MINIMISED_MS = 250;

}  // namespace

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
    SetPeriod(period_ms_);
}

void UpdateWindows::SetPeriod(int period_ms) {
    if (!timer_.IsRunning() || timer_.GetInterval() != period_ms) timer_.Start(period_ms);
}

void UpdateWindows::Stop() {
    stopped_ = true;
    entries_.clear();
    timer_.Stop();
}

void UpdateWindows::Tick() {
    bool all_minimised = true;
    // A callback may register and unregister windows, so this walks a copy.
    for (const auto& [key, entry] : std::map(entries_)) {
        auto is_registered = [&] { return entries_.contains(key) && entries_[key] == entry; };
        if (!is_registered() || entry->running) continue;
        auto* top = entry->window ? dynamic_cast<wxTopLevelWindow*>(wxGetTopLevelParent(entry->window)) : nullptr;
        if (!top || wxTheApp->IsScheduledForDestruction(top)) {
            entries_.erase(key);
            continue;
        }
        if (top->IsIconized()) continue;
        all_minimised = false;
        entry->running = true;
        try {
            RunTimerCallback(name_, *entry->window, entry->update);
        } catch (...) {
            if (is_registered()) entries_.erase(key);
            if (on_error_ == OnError::SHOW) ShowException();
        }
        entry->running = false;
    }
    if (entries_.empty()) return timer_.Stop();
    SetPeriod(all_minimised ? PERIOD_WHILE_MINIMISED_MS : period_ms_);
}

}  // namespace tarvel::client
