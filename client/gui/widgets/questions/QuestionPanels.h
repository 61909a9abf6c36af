#pragma once

#include <string_view>

#include "client/gui/widgets/toolkit/Layout.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

// The contents of DialogCustomButtonQuestion for the functions of Questions.h. The first button has the focus unless
// another one is to have it.

class QuestionYesNoPanel : public ResizingScrolledPanel {
public:
    QuestionYesNoPanel(wxWindow* parent, std::string_view message, std::string_view yes_label,
                       std::string_view no_label, bool focus_no);
};

class QuestionFinishFilteringPanel : public ResizingScrolledPanel {
public:
    QuestionFinishFilteringPanel(wxWindow* parent, std::string_view label);
};

class QuestionCommitInterstitialFilteringPanel : public ResizingScrolledPanel {
public:
    QuestionCommitInterstitialFilteringPanel(wxWindow* parent, std::string_view label);
};

// A message of a question, wrapped, with room around it. A very long one scrolls.
LayoutItem QuestionText(wxWindow* parent, std::string_view message);

}  // namespace tarvel::client
