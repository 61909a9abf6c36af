#include "client/gui/widgets/inputs/ExampleText.h"

#include <wx/textctrl.h>

#include "client/gui/widgets/base/WxText.h"

namespace tarvel::client {

void SetExample(wxTextCtrl* box, const std::string& example) {
    box->ChangeValue(ToWx(example));
    box->Bind(wxEVT_LEFT_UP, [box, example](wxMouseEvent& event) {
        event.Skip();
        // GTK places the cursor after this event.
        box->CallAfter([box, example] {
            if (FromWx(box->GetValue()) == example) box->SelectAll();
        });
    });
}

}  // namespace tarvel::client
