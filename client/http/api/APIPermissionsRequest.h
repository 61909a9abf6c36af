#pragma once

#include <memory>
#include <utility>

#include "client/http/api/APIPermissions.h"
#include "foundation/base/Mutex.h"

namespace tarvel::client {

// How a program gets its first access key: while the user has the window for it open, the program may ask for
// permissions, and the window takes the request from here. Nothing is granted before the user accepts it there. Owned
// by the controller; any thread may call it.
class APIPermissionsRequest {
public:
    using PermissionsPtr = std::shared_ptr<APIPermissions>;

    // ---- for the window

    void SetWindowOpen(bool open) {
        Lock lock(lock_);
        window_open_ = open;
        requested_ = nullptr;
    }
    PermissionsPtr Take() {  // null: nobody asked since
        Lock lock(lock_);
        return std::exchange(requested_, nullptr);
    }

    // ---- for the program

    bool IsWindowOpen() const {
        Lock lock(lock_);
        return window_open_;
    }
    void Put(PermissionsPtr permissions) {  // in place of an earlier request
        Lock lock(lock_);
        requested_ = std::move(permissions);
    }

private:
    mutable Mutex lock_;
    bool window_open_ GUARDED_BY(lock_) = false;
    PermissionsPtr requested_ GUARDED_BY(lock_);
};

}  // namespace tarvel::client
