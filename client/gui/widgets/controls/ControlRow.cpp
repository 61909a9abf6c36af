#include "client/gui/widgets/controls/ControlRow.h"

namespace tarvel::client {

BetterBoxSizer* ControlRow(const LayoutItems& parts) {
    auto* sizer = Row();
    for (const LayoutItem& part : parts) {
        if (!part.window) continue;
        wxSizerFlags flags = part.has_flags ? part.flags : wxSizerFlags().CenterVertical();
        sizer->Add(part.window, flags.Border(wxLEFT, sizer->IsEmpty() ? 0 : 6));
    }
    return sizer;
}

}  // namespace tarvel::client
