#pragma once

#include "client/downloader/parsing/StringConverter.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class SpinCtrl;
class TextCtrl;
template <class T>
class BetterChoice;

// Edits one step of a StringConverter. Only the inputs that the chosen type uses are enabled.
class EditTransformationPanel : public EditPanel<StringTransformation> {
public:
    EditTransformationPanel(wxWindow* parent, const StringTransformation& transformation);

    StringTransformation GetValue() override;

protected:
    std::string DescribeValue() override { return StringConverter({GetValue()}).DumpToString(); }

private:
    void Load(const StringTransformation& transformation);
    void UpdateControls();

    BetterChoice<StringTransformationType>* type_;
    TextCtrl* text_;
    SpinCtrl* number_;
    BetterChoice<std::string>* encoding_;
    TextCtrl* pattern_;
    TextCtrl* replacement_;
    BetterChoice<Timezone>* timezone_;
    SpinCtrl* offset_;
};

}  // namespace tarvel::client
