#pragma once

#include <string>
#include <sys/types.h>

namespace tarvel::test {

// An X server without a screen, with a window manager. Both end with this object, or with the thread
// that made it.
class VirtualDisplay {
public:
    // Throws when Xvfb or openbox cannot be started.
    explicit VirtualDisplay(int width = 1366, int height = 768);
    ~VirtualDisplay();
    VirtualDisplay(const VirtualDisplay&) = delete;
    VirtualDisplay& operator=(const VirtualDisplay&) = delete;

    const std::string& GetName() const { return name_; }  // the value for DISPLAY

private:
    std::string name_;
    pid_t server_ = 0;
    pid_t window_manager_ = 0;
};

}  // namespace tarvel::test
