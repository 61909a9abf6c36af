#pragma once

#include <string>
#include <vector>

namespace tarvel::client {

// A window in which the keys of several shortcut sets work.
class HasShortcutNames {
public:
    virtual std::vector<std::string> GetShortcutNames() const = 0;  // the first set that maps a key wins

protected:
    ~HasShortcutNames() = default;
};

}  // namespace tarvel::client
