#include "client/gui/widgets/inputs/ExampleText.h"

#include <wx/textctrl.h>

#include "client/gui/widgets/toolkit/WxText.h"

namespace tarvel::client {

namespace {

void SelectExample(wxMouseEvent& event) {
    event.Skip();
    auto* const box = static_cast<wxTextCtrl*>(event.GetEventObject());
    // GTK places the cursor after this event.
    box->CallAfter([box] {
        if (!box->IsModified()) box->SelectAll();
    });
}

}  // namespace

void SetExample(wxTextCtrl* box, const std::string& example) {
    box->ChangeValue(ToWx(example));
    box->Unbind(wxEVT_LEFT_UP, SelectExample);
    box->Bind(wxEVT_LEFT_UP, SelectExample);
}

}  // namespace tarvel::client
