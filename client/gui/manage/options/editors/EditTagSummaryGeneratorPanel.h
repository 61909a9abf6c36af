#pragma once

#include "client/core/tags/TagSummaryGenerator.h"
#include "client/gui/widgets/controls/Buttons.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class AlphaColourControl;
class CheckBox;
class TextCtrl;
template <class T>
class QueueListBox;

// Edits how a file's tags become the short text on its thumbnail or in the media viewer, with a live example.
class EditTagSummaryGeneratorPanel : public EditPanel<TagSummaryGenerator> {
public:
    EditTagSummaryGeneratorPanel(wxWindow* parent, const TagSummaryGenerator& generator);

    TagSummaryGenerator GetValue() override;

private:
    CheckBox* show_;
    AlphaColourControl* background_colour_;
    AlphaColourControl* text_colour_;
    QueueListBox<TagSummaryGenerator::Row>* rows_;
    TextCtrl* separator_;
    TextCtrl* example_tags_;
};

// Shows a generator's example summary, and edits the generator in a dialog.
class TagSummaryGeneratorButton : public BetterButton {
public:
    TagSummaryGeneratorButton(wxWindow* parent, TagSummaryGenerator generator);

    const TagSummaryGenerator& GetValue() const { return generator_; }

private:
    void Edit();

    TagSummaryGenerator generator_;
};

}  // namespace tarvel::client
