#pragma once

#include <optional>
#include <string>

#include "client/gui/widgets/questions/Questions.h"
#include "client/gui/widgets/windows/Dialogs.h"

namespace tarvel::client {

class TextCtrl;

// Asks for one line of text; EnterText runs it.
class DialogTextEntry : public Dialog {
public:
    DialogTextEntry(wxWindow* parent, std::string_view message, const TextEntryOptions& options = {});

    std::string GetValue() const;  // the suggestion that was clicked, else the field's text

protected:
    bool CanOK() override;

private:
    void EnableOK();

    const bool allow_blank_;
    std::optional<std::string> chosen_suggestion_;
    TextCtrl* text_;
    wxButton* ok_;
};

}  // namespace tarvel::client
