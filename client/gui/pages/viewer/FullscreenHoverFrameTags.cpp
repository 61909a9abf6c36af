#include "client/gui/pages/viewer/FullscreenHoverFrameTags.h"

#include "client/gui/pages/viewer/Canvas.h"
#include "client/gui/widgets/tags/ListBoxTagsSelection.h"
#include "client/gui/widgets/toolkit/Layout.h"

namespace tarvel::client {

FullscreenHoverFrameTags::FullscreenHoverFrameTags(Canvas& canvas)
    : FullscreenHoverFrame(canvas), tags_(new ListBoxTagsSelectionHoverFrame(this, context_, canvas_key_)) {
    tags_->SetMinSize({40, 40});
    SetSizer(Column({{tags_, wxSizerFlags(1).Expand()}}));
    Bind(wxEVT_MOUSEWHEEL, [](wxMouseEvent&) {});  // scrolling past the end of the list does not turn the page
}

void FullscreenHoverFrameTags::UpdateControls() {
    tags_->SetTagsByMedia(current_media_ ? std::vector<MediaPtr>{current_media_} : std::vector<MediaPtr>());
}

bool FullscreenHoverFrameTags::HasContent() const {
    return tags_->HasValues() || canvas_.DecidesByClicks();
}

}  // namespace tarvel::client
