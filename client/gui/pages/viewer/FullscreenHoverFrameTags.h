#pragma once

#include "client/gui/pages/viewer/FullscreenHoverFrame.h"

namespace tarvel::client {

class ListBoxTagsSelectionHoverFrame;

// The tags of the shown file, along the left edge.
class FullscreenHoverFrameTags : public FullscreenHoverFrame {
public:
    explicit FullscreenHoverFrameTags(Canvas& canvas);

private:
    wxRect GetIdealRect(const HoverLayout& layout) const override { return layout.tags; }
    void UpdateControls() override;
    bool HasContent() const override;

    ListBoxTagsSelectionHoverFrame* const tags_;
};

}  // namespace tarvel::client
