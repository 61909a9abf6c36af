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
    wxRect GetIdealRect(wxSize canvas_size, wxSize content_size) const override;
    void UpdateControls() override;
    bool HasContent() const override;

    wxWindow* trash_icon_;
    wxWindow* inbox_icon_;
    BetterStaticText* locations_;
    wxBoxSizer* links_;
    std::vector<std::pair<std::string, std::string>> urls_;  // those of links_
};

}  // namespace tarvel::client
