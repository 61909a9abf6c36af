#include "client/gui/widgets/windows/UnenteredText.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include <fmt/format.h>
#include <wx/stattext.h>
#include <wx/textctrl.h>

#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/toolkit/WindowHelpers.h"
#include "client/gui/widgets/toolkit/WxText.h"
#include "client/gui/widgets/windows/Dialogs.h"
#include "foundation/base/text/Text.h"

namespace tarvel::client {

namespace {

constexpr size_t MAX_SHOWN = 60;  // characters

struct EntryMark : wxClientData {
    std::string first_text;
    std::optional<std::string> given_up;  // the user goes on without it
};

struct EntryBox {
    wxTextCtrl* control;
    EntryMark* mark;
    std::string text;

    bool WasTyped() const { return !text.empty() && text != mark->first_text && text != mark->given_up; }
    // A first text in a box that the user sees looks as if it counted.
    bool IsLeft() const {
        return WasTyped() || (!text.empty() && text != mark->given_up && control->IsShownOnScreen());
    }
};

void CollectEntryBoxes(const wxWindow& window, std::vector<EntryBox>& boxes) {
    for (wxWindow* child : window.GetChildren()) {
        if (child->IsTopLevel()) continue;
        auto* control = dynamic_cast<wxTextCtrl*>(child);
        if (auto* mark = control ? dynamic_cast<EntryMark*>(control->GetClientObject()) : nullptr)
            boxes.push_back({control, mark, std::string(Trim(FromWx(control->GetValue())))});
        CollectEntryBoxes(*child, boxes);
    }
}

std::vector<EntryBox> GetEntryBoxes(const wxWindow& window) {
    std::vector<EntryBox> boxes;
    CollectEntryBoxes(window, boxes);
    return boxes;
}

}  // namespace

// Looks like the questions of Questions.h, which builds on these files.
bool ConfirmLoss(wxWindow* parent, std::string_view question) {
    DialogCustomButtonQuestion dialog(parent, "Are you sure?");
    auto* panel = new ResizingScrolledPanel(&dialog);
    auto* text = new wxStaticText(panel, wxID_ANY, ToWxLabel(question));
    text->Wrap(480);
    auto* yes = NewDialogButton(panel, wxID_YES, "yes");
    auto* no = NewDialogButton(panel, wxID_NO, "no");
    panel->SetSizer(Column({{text, wxSizerFlags(1).Expand().Border(wxALL, 8)}, ButtonRow({yes, no})}));
    SetFocusLater(no);
    dialog.SetPanel(panel);
    return dialog.ShowModal() == wxID_YES;
}

void MarkAsEntryBox(wxTextCtrl* box) {
    auto* mark = new EntryMark;
    mark->first_text = Trim(FromWx(box->GetValue()));
    box->SetClientObject(mark);
}

bool IsEntryBox(const wxTextCtrl& box) {
    return dynamic_cast<const EntryMark*>(box.GetClientObject());
}

bool HasUnenteredText(const wxWindow& window) {
    return std::ranges::any_of(GetEntryBoxes(window), &EntryBox::WasTyped);
}

bool ConfirmWithoutUnenteredText(wxWindow* window) {
    while (true) {
        const std::vector<EntryBox> boxes = GetEntryBoxes(*window);
        const auto box = std::ranges::find_if(boxes, &EntryBox::IsLeft);
        if (box == boxes.end()) return true;

        const wxString text = ToWx(box->text);
        const std::string shown = text.length() <= MAX_SHOWN ? box->text : FromWx(text.Left(MAX_SHOWN)) + "…";
        const auto alive = GetWindowToken(box->control);
        const bool goes_on =
            ConfirmLoss(window, fmt::format("You have typed \"{}\" but not entered it. Go on without it?", shown));
        if (alive.expired()) return false;
        if (!goes_on) {
            if (box->control->IsShownOnScreen()) box->control->SetFocus();
            return false;
        }
        box->mark->given_up = box->text;
    }
}

}  // namespace tarvel::client
