#pragma once

#include <memory>
#include <vector>

class wxWindow;

namespace tarvel::client {

class Media;
class MediaPanel;

// What a management panel needs of the page that owns it. GUI thread only. The page has no media panel yet while the
// management panel is being constructed.
class PageHost {
public:
    virtual std::vector<std::shared_ptr<Media>> GetMedia() const = 0;  // in display order
    virtual MediaPanel* GetMediaPanel() const = 0;

    virtual wxWindow* GetMediaPanelParent() = 0;  // the parent to give to a new media panel
    // Shows the new panel in the place of the current one, which is destroyed later. If the page collects, the new
    // panel is collected and sorted first.
    virtual void SwapMediaPanel(MediaPanel* new_panel) = 0;

protected:
    ~PageHost() = default;
};

}  // namespace tarvel::client
