#pragma once

#include <string>
#include <vector>

#include "client/gui/pages/viewer/FullscreenHoverFrame.h"

namespace tarvel::client {

class BetterStaticText;

// The ratings, the status, the remote locations and the links of the shown file.
class FullscreenHoverFrameTopRight : public FullscreenHoverFrame {
public:
    explicit FullscreenHoverFrameTopRight(Canvas& canvas);

private:
    void AddNeeds(HoverContents& contents) const override { contents.ratings = {ratings_width_, GetBestSize().y}; }
    wxRect GetIdealRect(const HoverLayout& layout) const override { return layout.ratings; }
    void UpdateControls() override;
    bool HasContent() const override;

    int ratings_width_;
    wxWindow* trash_icon_;
    wxWindow* inbox_icon_;
    BetterStaticText* locations_;
    wxBoxSizer* links_;
    std::vector<std::pair<std::string, std::string>> urls_;  // those of links_
    int wrap_width_ = 0;
};

}  // namespace tarvel::client
