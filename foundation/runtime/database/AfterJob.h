#pragma once

#include <functional>
#include <type_traits>
#include <utility>
#include <vector>

#include "foundation/base/Actions.h"
#include "foundation/base/text/Print.h"
#include "foundation/runtime/threads/Publisher.h"

namespace tarvel {

// What the current job of a database wants done as soon as its changes are saved; nothing of it if the job fails. Used
// on the database's thread.
class AfterJob {
public:
    explicit AfterJob(Publisher& publisher) : publisher_(publisher) {}
    AfterJob(const AfterJob&) = delete;
    AfterJob& operator=(const AfterJob&) = delete;

    // A topic without arguments is published once however often it is asked for.
    template <class... Arguments>
    void pub(const Topic<Arguments...>& topic, std::type_identity_t<Arguments>... arguments) {
        if constexpr (sizeof...(Arguments) == 0) {
            for (const auto& other : steps_) {
                if (other.topic == &topic) return;
            }
        }
        steps_.push_back(
            {&topic, [this, &topic, ... values = std::move(arguments)] { publisher_.pub(topic, values...); }});
    }

    // The same, also when a job that was lost is done again: its views must then get once more what it replaced.
    template <class... Arguments>
    void pub_each_time(const Topic<Arguments...>& topic, std::type_identity_t<Arguments>... arguments) {
        Do([this, &topic, ... values = std::move(arguments)] { publisher_.pub(topic, values...); });
    }

    // Runs the callback after the job. It must be quick, such as waking a worker.
    void Do(std::function<void()> function) { steps_.push_back({nullptr, std::move(function)}); }

    // ---- for the database
    // What was published when the job was done for the first time is not published again.
    void Run(bool for_the_first_time) const {
        for (const auto& step : steps_) {
            if (step.topic && !for_the_first_time) continue;
            try {
                step.run();
            } catch (...) {
                PrintException();  // the others are still due
            }
        }
    }
    void Forget() { steps_.clear(); }

private:
    struct Step {
        const void* topic;
        std::function<void()> run;
    };

    Publisher& publisher_;
    std::vector<Step> steps_;
};

}  // namespace tarvel
