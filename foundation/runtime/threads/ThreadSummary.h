#pragma once

#include <string>

namespace tarvel {

// A thread as the window of running threads shows it.
struct ThreadSummary {
    std::string name;
    std::string job;
};

}  // namespace tarvel
