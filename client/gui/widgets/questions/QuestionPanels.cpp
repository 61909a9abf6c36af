#include "client/gui/widgets/questions/QuestionPanels.h"

#include "client/gui/widgets/controls/Kit.h"

namespace tarvel::client {

namespace {

constexpr int WRAP_WIDTH = 480;
constexpr int MAX_TEXT_HEIGHT = 440;

LayoutItem CentredText(wxWindow* parent, std::string_view text) {
    auto* label = new BetterStaticText(parent, text, wxALIGN_CENTRE_HORIZONTAL);
    label->SetWrapWidth(WRAP_WIDTH);
    return {label, wxSizerFlags().Center().Border(wxALL, 6)};
}

}  // namespace

LayoutItem QuestionText(wxWindow* parent, std::string_view message) {
    const auto flags = wxSizerFlags(1).Expand().Border(wxALL, 8);
    BetterStaticText* label = WrappedText(parent, message, WRAP_WIDTH);
    if (label->GetBestSize().y <= MAX_TEXT_HEIGHT) return {label, flags};
    label->Destroy();
    return {new SaneMultilineTextCtrl(parent, message, wxTE_READONLY, {64, 22}), flags};
}

QuestionYesNoPanel::QuestionYesNoPanel(wxWindow* parent, std::string_view message, std::string_view yes_label,
                                       std::string_view no_label, bool focus_no)
    : ResizingScrolledPanel(parent) {
    LayoutItem text = QuestionText(this, message);
    auto* yes = NewDialogButton(this, wxID_YES, yes_label);
    auto* no = NewDialogButton(this, wxID_NO, no_label);
    SetSizer(Column({text, ButtonRow({yes, no})}));
    SetFocusLater(focus_no ? no : yes);
}

QuestionFinishFilteringPanel::QuestionFinishFilteringPanel(wxWindow* parent, std::string_view label)
    : ResizingScrolledPanel(parent) {
    auto* commit = NewDialogButton(this, wxID_YES, "commit");
    SetSizer(Column({
        CentredText(this, label),
        EvenRow({commit, NewDialogButton(this, wxID_NO, "forget")}),
        CentredText(this, "-or-"),
        new wxButton(this, wxID_CANCEL, "back to filtering"),
    }));
}

QuestionCommitInterstitialFilteringPanel::QuestionCommitInterstitialFilteringPanel(wxWindow* parent,
                                                                                   std::string_view label)
    : ResizingScrolledPanel(parent) {
    auto* commit = NewDialogButton(this, wxID_YES, "commit and continue");
    SetSizer(
        Column({CentredText(this, label), commit, CentredText(this, "-or-"), new wxButton(this, wxID_NO, "go back")}));
}

}  // namespace tarvel::client
