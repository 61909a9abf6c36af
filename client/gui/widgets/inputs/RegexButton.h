#pragma once

#include "client/gui/widgets/controls/Buttons.h"

namespace tarvel::client {

// Offers parts of regular expressions, and the user's favourite ones, for copying to the clipboard.
class RegexButton : public BetterButton {
public:
    explicit RegexButton(wxWindow* parent);

private:
    void ShowMenu();
    void ManageFavourites();
};

}  // namespace tarvel::client
