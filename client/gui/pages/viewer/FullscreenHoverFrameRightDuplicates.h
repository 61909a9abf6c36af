#pragma once

#include <map>
#include <string>
#include <vector>

#include "client/gui/pages/viewer/FullscreenHoverFrame.h"
#include "client/media/duplicates/DuplicateComparison.h"

namespace tarvel::client {

class BetterStaticText;

// The panel at the right of the duplicate filter, which is always shown: the decision buttons, and how the shown file
// compares with the other one. The comparison runs on a worker.
class FullscreenHoverFrameRightDuplicates : public FullscreenHoverFrame {
public:
    explicit FullscreenHoverFrameRightDuplicates(Canvas& canvas);

private:
    struct DecisionButton {
        const char* label;
        const char* tooltip;
        const char* command;
    };

    void AddNeeds(HoverContents& contents) const override { contents.decisions = full_size_; }
    wxRect GetIdealRect(const HoverLayout& layout) const override { return CutToContent(layout.decisions); }
    void UpdateControls() override;

    wxWindow* MakeDecisionBox(std::string_view title, const std::vector<DecisionButton>& buttons);
    void ShowSettingsMenu();
    void EditBackgroundSwitchIntensity();
    void Compare(const MediaResultPtr& shown, const MediaResultPtr& other);

    std::string index_ = "-";
    std::vector<DuplicateComparison::Statement> statements_;
    int num_comparisons_ = 0;  // only the result of the latest is shown

    wxSize full_size_;  // with all statements, so that the buttons stay where they are
    BetterStaticText* index_text_;
    std::map<std::string, BetterStaticText*> statement_texts_;  // by statement key
};

}  // namespace tarvel::client
