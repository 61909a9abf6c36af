#pragma once

#include <string>
#include <vector>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Mutex.h"
#include "foundation/base/text/Print.h"

namespace tarvel::test {

// Gathers what the user would be shown while it lives.
class ShownErrors {
public:
    ShownErrors() {
        SetShowHooks({.show_text = [this](std::string_view text) { Add(std::string(text)); },
                      .show_exception = [this](std::exception_ptr error) { Add(DescribeError(error).text); }});
    }
    ~ShownErrors() { SetShowHooks({}); }
    ShownErrors(const ShownErrors&) = delete;
    ShownErrors& operator=(const ShownErrors&) = delete;

    std::vector<std::string> Get() const {
        Lock lock(lock_);
        return texts_;
    }

private:
    void Add(std::string text) {
        Lock lock(lock_);
        texts_.push_back(std::move(text));
    }

    mutable Mutex lock_;
    std::vector<std::string> texts_ GUARDED_BY(lock_);
};

}  // namespace tarvel::test
