#pragma once

#include <utility>

namespace tarvel {

// Calls a function when the scope ends, however it ends. The function must not throw.
//
//     ScopeExit finish([&] { job_key->Finish(); });
template <class Function>
class [[nodiscard]] ScopeExit {
public:
    explicit ScopeExit(Function function) : function_(std::move(function)) {}
    ~ScopeExit() {
        if (active_) function_();
    }
    ScopeExit(const ScopeExit&) = delete;
    ScopeExit& operator=(const ScopeExit&) = delete;

    void Dismiss() { active_ = false; }  // the function will not be called

private:
    Function function_;
    bool active_ = true;
};

}  // namespace tarvel
