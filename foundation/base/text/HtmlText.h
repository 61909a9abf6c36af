#pragma once

#include <string>
#include <string_view>

namespace tarvel {

// Text as it stands in HTML, also between double quotes: no part of it reads as markup.
std::string EscapeHtml(std::string_view text);

}  // namespace tarvel
