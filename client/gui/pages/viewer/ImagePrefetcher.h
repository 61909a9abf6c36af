#pragma once

#include <map>
#include <memory>
#include <set>
#include <vector>

#include "client/gui/widgets/windows/WindowTasks.h"
#include "client/media/rendering/ScreenImage.h"
#include "client/media/results/MediaResult.h"

namespace tarvel::client {

class GUIContext;

// Decodes the pictures around the one that a viewer shows, and resizes each to the size at which it will be shown. It
// keeps those small results itself, because the image cache has room for only a few large photographs. A member of the
// viewer; GUI thread only.
class ImagePrefetcher {
public:
    struct Request {
        MediaResultPtr file;
        Resolution size;  // in pixels; (0, 0) only decodes the file into the image cache
        double delay;     // seconds
    };

    ImagePrefetcher(wxWindow* window, GUIContext& context) : context_(context), tasks_(window) {}

    // Replaces all earlier requests, and forgets the results that are no longer wanted, except that of `shown`.
    void SetRequests(std::vector<Request> requests, const Hash& shown);
    ScreenImage Find(const Hash& hash) const;  // empty when it is not ready
    void Stop();

private:
    struct Result {
        Resolution size;
        ScreenImage image;
    };

    void StartWork();
    void Load(const Request& request);

    GUIContext& context_;
    WindowTasks tasks_;
    std::vector<Request> requests_;  // by delay
    std::map<Hash, Result> results_;
    std::set<Hash> loading_;
    double delays_start_at_ = 0;
    double requested_at_ = 0;
    bool timer_set_ = false;
};

}  // namespace tarvel::client
