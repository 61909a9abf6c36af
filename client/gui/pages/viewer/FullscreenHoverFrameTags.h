#pragma once

#include "client/gui/pages/viewer/FullscreenHoverFrame.h"

namespace tarvel::client {

class ListBoxTagsSelectionHoverFrame;

// The tags of the shown file, along the left edge.
class FullscreenHoverFrameTags : public FullscreenHoverFrame {
public:
    explicit FullscreenHoverFrameTags(Canvas& canvas);

private:
    wxRect GetIdealRect(wxSize canvas_size, wxSize content_size) const override;
    void UpdateControls() override;

    ListBoxTagsSelectionHoverFrame* const tags_;
};

}  // namespace tarvel::client
