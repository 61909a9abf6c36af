#include "foundation/runtime/database/JobDatabase.h"

#include <fmt/format.h>

#include "foundation/base/Exceptions.h"
#include "foundation/base/Globals.h"
#include "foundation/runtime/threads/SpinBriefly.h"

namespace tarvel {

const char* JobDatabase::GetTypeName() const {
    switch (type_) {
        case JobType::READ:
            return "read";
        case JobType::READ_WRITE:
            return "read_write";
        case JobType::WRITE:
            return "write";
    }
    return "";
}

std::string JobDatabase::ToString() const {
    return fmt::format("{} {}", GetTypeName(), action_name_);
}

void JobDatabase::PutResult(std::exception_ptr error) {
    if (IsAnswered()) return;
    error_ = std::move(error);
    bool waiting;
    {
        Lock lock(lock_);
        answered_.store(true, std::memory_order_release);
        waiting = waiting_;
    }
    if (waiting) condition_.NotifyAll();
}

void JobDatabase::WaitForResult() {
    if (!SpinBriefly([&] { return IsAnswered(); })) {
        Lock lock(lock_);
        waiting_ = true;
        while (!IsAnswered()) {
            if (!condition_.WaitFor(lock_, 2) && !IsAnswered() && TG::model_shutdown) {
                throw ShutdownException("Application quit before db could serve result!");
            }
        }
    }
    if (error_) std::rethrow_exception(error_);
}

}  // namespace tarvel
