#pragma once

#include <string>
#include <string_view>

namespace tarvel {

// Text as it stands in a URL: every byte but letters, digits, "_", ".", "-", "~" and the safe characters becomes "%"
// and two upper-case hexadecimal digits.
std::string PercentEncode(std::string_view text, std::string_view safe = "/");

// The reverse. A "%" that no two hexadecimal digits follow stays as it is. The result may be no valid UTF-8.
std::string PercentDecode(std::string_view text);

}  // namespace tarvel
