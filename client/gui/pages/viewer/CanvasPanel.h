#pragma once

#include "client/gui/pages/viewer/Canvas.h"

namespace tarvel::client {

// The preview of a page: shows the file that the page's thumbnail grid focuses.
class CanvasPanel : public Canvas {
public:
    CanvasPanel(wxWindow* parent, GUIContext& context, Bytes page_key);

private:
    void ProcessMouse(wxMouseEvent& event) override;

    const Bytes page_key_;
};

}  // namespace tarvel::client
