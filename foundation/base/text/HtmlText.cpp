#include "foundation/base/text/HtmlText.h"

namespace tarvel {

std::string EscapeHtml(std::string_view text) {
    std::string escaped;
    for (char letter : text) {
        switch (letter) {
            case '&':
                escaped += "&amp;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            case '"':
                escaped += "&quot;";
                break;
            default:
                escaped += letter;
        }
    }
    return escaped;
}

}  // namespace tarvel
