#pragma once

#include <string>
#include <string_view>

#include <wx/string.h>

// Conversions between our UTF-8 strings and the toolkit's. Any thread may call them.

namespace tarvel::client {

wxString ToWx(std::string_view text);  // invalid UTF-8 and NUL characters become U+FFFD
std::string FromWx(const wxString& text);

// For the label of a stock button, tick box or menu: "&" is doubled, so that it is shown and makes no mnemonic.
wxString ToWxLabel(std::string_view text);

// Window titles are shown in lower case.
std::string PrepStringForDisplay(std::string_view text);

}  // namespace tarvel::client
