#pragma once

#include <string>

class wxTextCtrl;

namespace tarvel::client {

// Sets the text to an example of what to enter. Until that is changed, a click selects all of it, so that the user's
// text replaces it. GUI thread only.
void SetExample(wxTextCtrl* box, const std::string& example);

}  // namespace tarvel::client
