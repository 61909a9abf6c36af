#pragma once

#include <functional>
#include <span>
#include <utility>
#include <vector>

#include <wx/timer.h>

#include "client/gui/widgets/lists/BetterListCtrl.h"
#include "client/gui/widgets/windows/WindowTasks.h"

namespace tarvel::client {

// Fills a report list with so many objects that the window would freeze: a worker makes them, and the list takes them
// in steps. The list is disabled meanwhile, so that a part of them is not selected and exported as if it were all. GUI
// thread only.
template <class Data>
class ListFiller {
public:
    explicit ListFiller(BetterListCtrl<Data>& list) : list_(list), tasks_(&list) {
        timer_.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { Continue(); });
    }

    // Replaces the contents by what `make_datas` returns on a worker, in that order. `then` runs when all are listed.
    void Start(std::function<std::vector<Data>()> make_datas, std::function<void()> then) {
        Stop();
        then_ = std::move(then);
        list_.SetData({});
        list_.Disable();
        tasks_.Run("make the rows of a long list", std::move(make_datas), [this](std::vector<Data> datas) {
            datas_ = std::move(datas);
            Continue();
        });
    }

    // The list keeps what it has so far.
    void Stop() {
        if (!IsFilling()) return;
        tasks_.CancelAll();
        timer_.Stop();
        then_ = nullptr;
        datas_ = std::vector<Data>();
        num_listed_ = 0;
        list_.Enable();
    }

    bool IsFilling() const { return then_ != nullptr; }

private:
    void Continue() {
        constexpr size_t ROWS_PER_STEP = 2000;
        constexpr int PAUSE_BETWEEN_STEPS_MS = 3;
        const size_t end = std::min(num_listed_ + ROWS_PER_STEP, datas_.size());
        list_.AddDatas(std::span(datas_).subspan(num_listed_, end - num_listed_));
        num_listed_ = end;
        if (end < datas_.size()) {
            timer_.StartOnce(PAUSE_BETWEEN_STEPS_MS);  // posted calls would keep the toolkit from reading input
        } else {
            const auto then = then_;
            Stop();
            then();
        }
    }

    BetterListCtrl<Data>& list_;
    WindowTasks tasks_;
    wxTimer timer_;
    std::function<void()> then_;  // null while nothing is being filled
    std::vector<Data> datas_;
    size_t num_listed_ = 0;
};

}  // namespace tarvel::client
