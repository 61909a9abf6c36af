#pragma once

#include "client/downloader/parsing/StringMatch.h"
#include "client/gui/widgets/windows/Panels.h"

namespace tarvel::client {

class BetterStaticText;
class NoneableSpinCtrl;
class TextCtrl;
template <class T>
class BetterChoice;

// Edits a StringMatch and tests it live on its example, which must match. Other editors also embed it.
class EditStringMatchPanel : public EditPanel<StringMatch> {
public:
    explicit EditStringMatchPanel(wxWindow* parent, const StringMatch& match = {});

    StringMatch GetValue() override;
    void SetValue(const StringMatch& match);
    // Gives this panel the focus of its dialog, which Enter then applies. A panel that is not embedded does so itself.
    void LeadDialog();

private:
    StringMatch ReadControls() const;
    void UpdateControls();

    BetterChoice<StringMatchType>* type_;
    TextCtrl* text_;
    BetterChoice<CharacterClass>* character_class_;
    NoneableSpinCtrl* min_chars_;
    NoneableSpinCtrl* max_chars_;
    TextCtrl* example_;
    BetterStaticText* result_;
};

}  // namespace tarvel::client
