#include "client/gui/widgets/toolkit/WxText.h"

#include "foundation/base/text/Text.h"

namespace tarvel::client {

wxString ToWx(std::string_view text) {
    std::string valid = ReplaceInvalidUTF8(text);
    for (size_t at = 0; (at = valid.find('\0', at)) != std::string::npos;) valid.replace(at, 1, "\uFFFD");
    return wxString::FromUTF8(valid);
}

std::string FromWx(const wxString& text) {
    return text.utf8_string();
}

wxString ToWxLabel(std::string_view text) {
    wxString label = ToWx(text);
    label.Replace("&", "&&");
    return label;
}

std::string PrepStringForDisplay(std::string_view text) {
    return ToLower(text);
}

}  // namespace tarvel::client
