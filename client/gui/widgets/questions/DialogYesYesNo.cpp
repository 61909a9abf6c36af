#include "client/gui/widgets/questions/DialogYesYesNo.h"

#include "client/gui/widgets/controls/Kit.h"
#include "client/gui/widgets/questions/QuestionPanels.h"

namespace tarvel::client {

DialogYesYesNo::DialogYesYesNo(wxWindow* parent, std::string_view message, std::string_view title,
                               const std::vector<std::string>& yes_labels, std::string_view no_label)
    : Dialog(parent, title, FramePosition::CENTER) {
    LayoutItem question = QuestionText(this, message);
    LayoutItems buttons;
    for (size_t index = 0; index < yes_labels.size(); ++index) {
        auto* yes = WithColour(new wxButton(this, wxID_ANY, ToWxLabel(yes_labels[index])), COLOUR_GREEN);
        yes->Bind(wxEVT_BUTTON, [this, index](wxCommandEvent&) {
            value_ = index;
            TryEndModal(wxID_YES);
        });
        buttons.emplace_back(yes);
    }
    buttons.emplace_back(NewDialogButton(this, wxID_NO, no_label));

    // Long labels that would not fit side by side stand one below the other.
    int width = 0;
    for (const LayoutItem& button : buttons) width += button.window->GetBestSize().x;
    const bool fits = width <= GetDisplaySize(this).x * 3 / 4;
    SetContent(Column({question, Gap(6), fits ? ButtonRow(buttons) : LayoutItem(Column(buttons))}), {250, -1});
    SetFocusLater(buttons.front().window);
}

}  // namespace tarvel::client
